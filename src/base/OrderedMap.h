#pragma once

#include <initializer_list>
#include <unordered_map>
#include <utility>
#include <vector>

namespace Plotvane {

/// A map that keeps its entries in the order in which they were added.
template <class Key, class Value>
class OrderedMap {
 public:
  using key_type = Key;
  using mapped_type = Value;
  using value_type = std::pair<Key, Value>;
  using const_iterator = typename std::vector<value_type>::const_iterator;

  OrderedMap() = default;
  OrderedMap(std::initializer_list<value_type> list) {
    for (const auto& [key, value] : list) try_emplace(key, value);
  }

  /// Adds an entry if the key isn't in the map yet; an existing entry keeps its value. Returns the entry with
  /// the key, and whether it was added.
  std::pair<const_iterator, bool> try_emplace(Key key, Value value) {
    auto [index, isNew] = indices.try_emplace(key, entries.size());
    if (isNew) entries.emplace_back(std::move(key), std::move(value));
    return {entries.begin() + index->second, isNew};
  }

  const_iterator find(const Key& key) const {
    auto index = indices.find(key);
    return index == indices.end() ? entries.end() : entries.begin() + index->second;
  }

  std::size_t size() const { return entries.size(); }
  bool empty() const { return entries.empty(); }
  const_iterator begin() const { return entries.begin(); }
  const_iterator end() const { return entries.end(); }

  bool operator==(const OrderedMap& other) const { return entries == other.entries; }

 private:
  std::vector<value_type> entries;
  /// Maps each key to the index of its entry in `entries`.
  std::unordered_map<Key, std::size_t> indices;
};

}  // namespace Plotvane
