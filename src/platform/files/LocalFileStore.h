#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/Codecs.h"
#include "platform/files/Journal.h"

namespace Plotvane {

/// Keeps the application's own files: saves, settings, story data. Each is compressed and checked by a
/// checksum, and its previous intact version stays beside it: a damaged or missing file is read from there.
class LocalFileStore {
 public:
  /// The files lie in the sub-folder "usrdata".
  explicit LocalFileStore(const std::filesystem::path& dataFolder);

  // `path` is relative and may hold sub-folders; one that leads out of the store names nothing.

  /// False when the new version could not be stored; the previous one can still be read then.
  bool Write(const std::string& path, ByteView data) const;
  bool WriteText(const std::string& path, std::string_view text) const;

  /// None when neither the file nor its previous version is intact.
  std::optional<Bytes> Read(const std::string& path) const;
  std::optional<std::string> ReadText(const std::string& path) const;

  /// A file that grows record by record. None for a path that leads out of the store.
  std::optional<Journal> OpenJournal(const std::string& path) const;

  /// The form of a stored file: three 32-bit numbers, the lowest byte first (lengths of the packed and the
  /// plain data, checksum of the plain data), then the packed data.
  static Bytes Pack(ByteView data);
  static std::optional<Bytes> Unpack(ByteView container);

 private:
  const std::filesystem::path folder;
};

}  // namespace Plotvane
