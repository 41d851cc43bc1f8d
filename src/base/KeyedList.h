#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace Plotvane {

/// An LRU cache: it keeps the values that were used most recently.
template <class Value>
class KeyedList {
 public:
  /// `capacity`: the maximum number of values; 0 or less for no limit.
  explicit KeyedList(int capacity) : capacity(capacity) {}

  /// Returns null if the cache has no value with this key.
  const Value* Get(const std::string& key) {
    const auto found = std::ranges::find(entries, key, &Entry::first);
    if (found == entries.end()) return nullptr;
    // Mark the entry as the most recently used one.
    std::rotate(entries.begin(), found, found + 1);
    return &entries.front().second;
  }

  void Add(const std::string& key, Value value) {
    std::erase_if(entries, [&](const Entry& entry) { return entry.first == key; });
    entries.emplace(entries.begin(), key, std::move(value));
    if (capacity > 0 && std::ssize(entries) > capacity) entries.pop_back();
  }

  void Clear() { entries.clear(); }

 private:
  using Entry = std::pair<std::string, Value>;
  /// The most recently used entry comes first.
  std::vector<Entry> entries;
  int capacity;
};

}  // namespace Plotvane
