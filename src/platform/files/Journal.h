#pragma once

#include <filesystem>
#include <vector>

#include "base/Codecs.h"

namespace Plotvane {

/// A file that only grows: adding a record costs what the record is long. A record is there whole or not at
/// all, whenever the program or the power dies.
class Journal {
 public:
  explicit Journal(std::filesystem::path file) : file(std::move(file)) {}

  /// The intact records, the oldest first: to be asked for before all else. What is damaged ends the journal,
  /// and goes with the next record.
  std::vector<Bytes> Read();
  bool IsEmpty() const { return ends.empty(); }
  /// Forgets all but the first records.
  void Cut(std::size_t records);
  /// False when the record didn't reach the disk.
  bool Add(ByteView record);

 private:
  std::filesystem::path file;
  /// Where each intact record ends.
  std::vector<std::uint64_t> ends;
};

}  // namespace Plotvane
