#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace Plotvane {

/// Keeps the last used values of a kind.
template <class Value>
class KeyedList {
 public:
  /// Below 1, it keeps all.
  explicit KeyedList(int capacity) : capacity(capacity) {}

  /// Null when there is none under the key.
  const Value* Get(const std::string& key) {
    const auto found = std::ranges::find(entries, key, &Entry::first);
    if (found == entries.end()) return nullptr;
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
  /// The last used first.
  std::vector<Entry> entries;
  int capacity;
};

}  // namespace Plotvane
