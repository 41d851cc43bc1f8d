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
  /// The record reaches the disk with `Write`.
  void Add(ByteView record);
  /// False when the disk takes nothing. What was added waits for the next time then, so that no record is
  /// ever there without those before it.
  bool Write();

 private:
  std::filesystem::path file;
  /// Where each intact record ends, or will end once it is written.
  std::vector<std::uint64_t> ends;
  std::uint64_t writtenLength = 0;
  /// What comes behind that.
  Bytes added;
};

}  // namespace Plotvane
