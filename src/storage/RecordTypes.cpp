#include "storage/RecordTypes.h"

#include <algorithm>

namespace Plotvane {
namespace {

/// Files list names as a dictionary does: without regard to case, the lower case first where that is all.
bool ComesFirst(std::string_view a, std::string_view b) {
  auto rank = [](char c) {
    return c == '_' ? 0 : c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : static_cast<int>(c);
  };
  auto [x, y] = std::mismatch(a.begin(), a.end(), b.begin(), b.end(),
                              [&](char c, char d) { return rank(c) == rank(d); });
  if (x != a.end() && y != b.end()) return rank(*x) < rank(*y);
  if (a.size() != b.size()) return a.size() < b.size();
  return a > b;
}

}  // namespace

std::string_view RecordType::ShortName() const {
  return std::string_view(storedName).substr(storedName.find_last_of(".+") + 1);
}

const RecordType::Member* RecordType::Find(std::string_view name) const {
  auto member = std::ranges::find(members, name, &Member::name);
  return member == members.end() ? nullptr : &*member;
}

std::vector<const RecordType::Member*> RecordType::FileOrder() const {
  std::vector<const Member*> order;
  for (const Member& member : members) order.push_back(&member);
  std::ranges::stable_sort(order, [](const Member* a, const Member* b) {
    return a->property != b->property ? b->property : ComesFirst(a->name, b->name);
  });
  return order;
}

void RecordTypes::Add(std::type_index index, RecordType type) {
  const RecordType& added = types.emplace_back(std::move(type));
  byName[added.storedName] = &added;
  byType[index] = &added;
}

const RecordType* RecordTypes::Find(std::string_view storedName) const {
  auto found = byName.find(storedName);
  return found == byName.end() ? nullptr : found->second;
}

const RecordType* RecordTypes::Find(std::type_index type) const {
  auto found = byType.find(type);
  return found == byType.end() ? nullptr : found->second;
}

}  // namespace Plotvane
