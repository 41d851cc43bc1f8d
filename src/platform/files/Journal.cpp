/*
 * Keeps a list of records in one file, each behind its length and checksum. `Read` finds the
 * intact records and sets `writtenLength`, the offset at which new data goes. `Add` and `Cut` then
 * change only memory, and `Write` puts the pending bytes on the disk at that offset.
 */
#include "platform/files/Journal.h"

#include <algorithm>

#include <fcntl.h>
#include <unistd.h>

#include "platform/files/Files.h"

namespace Plotvane {
namespace {

/// Length and checksum stand before each record.
constexpr std::size_t HeaderSize = 8;

// Reads the little-endian form that `PutNumber` writes. Needs at least four bytes.
std::uint32_t GetNumber(ByteView at) {
  return at[0] | std::uint32_t{at[1]} << 8 | std::uint32_t{at[2]} << 16 | std::uint32_t{at[3]} << 24;
}

void PutNumber(Bytes& bytes, std::size_t value) {
  for (int i = 0; i < 4; ++i) bytes.push_back(static_cast<std::uint8_t>(value >> 8 * i));
}

bool WriteAt(int handle, std::uint64_t at, ByteView bytes) {
  while (!bytes.empty()) {
    const ssize_t written = pwrite(handle, bytes.data(), bytes.size(), static_cast<off_t>(at));
    if (written <= 0) return false;
    at += static_cast<std::uint64_t>(written);
    bytes = bytes.subspan(static_cast<std::size_t>(written));
  }
  return true;
}

}  // namespace

std::vector<Bytes> Journal::Read() {
  std::vector<Bytes> records;
  ends.clear();
  added.clear();
  const Bytes bytes = Files::Read(file).value_or(Bytes());
  ByteView rest = bytes;
  while (rest.size() >= HeaderSize) {
    const std::uint32_t length = GetNumber(rest), checksum = GetNumber(rest.subspan(4));
    // The loop condition keeps this subtraction from wrapping. A larger length means that the
    // record was cut short.
    if (length > rest.size() - HeaderSize) break;
    const ByteView record = rest.subspan(HeaderSize, length);
    if (Crc32(record) != checksum) break;
    records.emplace_back(record.begin(), record.end());
    rest = rest.subspan(HeaderSize + length);
    // Records of 3 and 5 bytes end at 11 and 24.
    ends.push_back(bytes.size() - rest.size());
  }
  writtenLength = ends.empty() ? 0 : ends.back();
  return records;
}

void Journal::Cut(std::size_t records) {
  if (records >= ends.size()) return;
  ends.resize(records);
  const std::uint64_t length = ends.empty() ? 0 : ends.back();
  // With ends at 11 and 24 and 11 bytes written, keeping one record empties `added`; keeping none
  // also lowers `writtenLength` to 0.
  writtenLength = std::min(writtenLength, length);
  added.resize(length - writtenLength);
}

void Journal::Add(ByteView record) {
  PutNumber(added, record.size());
  PutNumber(added, Crc32(record));
  added.insert(added.end(), record.begin(), record.end());
  ends.push_back(writtenLength + added.size());
}

bool Journal::Write() {
  if (added.empty()) return true;
  std::error_code error;
  std::filesystem::create_directories(file.parent_path(), error);
  const int handle = open(file.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600);
  if (handle < 0) return false;
  // What lies behind is damaged or forgotten. It goes first, so that it never follows the new records.
  const bool isWritten = ftruncate(handle, static_cast<off_t>(writtenLength)) == 0 &&
                         WriteAt(handle, writtenLength, added) && fdatasync(handle) == 0;
  // After a failure, `writtenLength` and `added` stay as they were, so the next call truncates the
  // file again and repeats the whole write.
  if (close(handle) != 0 || !isWritten) return false;
  writtenLength += added.size();
  added.clear();
  return true;
}

}  // namespace Plotvane
