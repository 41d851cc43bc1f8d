#pragma once

#include <string>

#include <sched.h>
#include <sys/mount.h>

#include "TemporaryFolder.h"

namespace Plotvane {

/// Mounts a file system with limited space in `folder`, to test full disks. Only this process sees it.
struct SmallDisk {
  TemporaryFolder folder;
  /// False if the process isn't allowed to mount file systems.
  bool isMounted = false;

  explicit SmallDisk(int megabytes) {
    const std::string size = "size=" + std::to_string(megabytes) + "m";
    isMounted = unshare(CLONE_NEWNS) == 0 && mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                mount("tmpfs", folder.path.c_str(), "tmpfs", 0, size.c_str()) == 0;
  }
  ~SmallDisk() {
    if (isMounted) umount2(folder.path.c_str(), MNT_DETACH);
  }
};

}  // namespace Plotvane
