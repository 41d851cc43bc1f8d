#pragma once

#include <fstream>
#include <string>

#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include "TemporaryFolder.h"

namespace Plotvane {

/// Mounts a file system with limited space in `folder`, to test full disks. Only this process sees it.
struct SmallDisk {
  TemporaryFolder folder;
  /// False if the system doesn't allow this process to mount file systems.
  bool isMounted = false;

  explicit SmallDisk(int capacityInMegabytes) {
    const std::string size = "size=" + std::to_string(capacityInMegabytes) + "m";
    isMounted = EnterMountNamespace() && mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                mount("tmpfs", folder.path.c_str(), "tmpfs", 0, size.c_str()) == 0;
  }
  ~SmallDisk() {
    if (isMounted) umount2(folder.path.c_str(), MNT_DETACH);
  }

 private:
  /// Moves this process to a mount namespace of its own. Without root privileges, it also needs a user
  /// namespace, which the system refuses while the process has several threads.
  static bool EnterMountNamespace() {
    if (unshare(CLONE_NEWNS) == 0) return true;
    const std::string user = std::to_string(getuid()), group = std::to_string(getgid());
    if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0) return false;
    // Keep the process's user and group. The kernel accepts the group only after "deny" was written to
    // `setgroups`.
    std::ofstream("/proc/self/setgroups") << "deny";
    std::ofstream("/proc/self/uid_map") << user << " " << user << " 1";
    std::ofstream("/proc/self/gid_map") << group << " " << group << " 1";
    return true;
  }
};

}  // namespace Plotvane
