#pragma once

#include <initializer_list>
#include <unordered_map>
#include <utility>
#include <vector>

namespace Plotvane {

/// A map that keeps its entries in the order in which they came.
template <class Key, class Value>
class OrderedMap {
 public:
  using key_type = Key;
  using mapped_type = Value;
  using value_type = std::pair<Key, Value>;

  OrderedMap() = default;
  OrderedMap(std::initializer_list<value_type> entries) {
    for (const auto& [key, value] : entries) Add(key, value);
  }

  /// False, and nothing is changed, when the key is there already.
  bool Add(Key key, Value value) {
    if (!places.try_emplace(key, entries.size()).second) return false;
    entries.emplace_back(std::move(key), std::move(value));
    return true;
  }

  const Value* Find(const Key& key) const {
    auto place = places.find(key);
    return place == places.end() ? nullptr : &entries[place->second].second;
  }

  void clear() {
    entries.clear();
    places.clear();
  }
  std::size_t size() const { return entries.size(); }
  bool empty() const { return entries.empty(); }
  auto begin() const { return entries.begin(); }
  auto end() const { return entries.end(); }

  bool operator==(const OrderedMap& other) const { return entries == other.entries; }

 private:
  std::vector<value_type> entries;
  std::unordered_map<Key, std::size_t> places;
};

}  // namespace Plotvane
