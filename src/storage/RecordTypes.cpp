#include "storage/RecordTypes.h"

#include <algorithm>

namespace Plotvane {
namespace {

/// Returns the rank of a character in the sort order of names: the underscore comes first, and upper and
/// lower case rank the same.
int GetSortRank(char c) {
  if (c == '_') return 0;
  const bool isUpperCase = c >= 'A' && c <= 'Z';
  return isUpperCase ? c - 'A' + 'a' : static_cast<int>(c);
}

/// Whether `a` comes before `b` in files, which sort member names alphabetically and ignore case. If the
/// names differ only in case, lower case comes first.
bool IsNameBefore(std::string_view a, std::string_view b) {
  const auto hasSameRank = [](char x, char y) { return GetSortRank(x) == GetSortRank(y); };
  const auto [differenceInA, differenceInB] =
      std::mismatch(a.begin(), a.end(), b.begin(), b.end(), hasSameRank);
  if (differenceInA != a.end() && differenceInB != b.end())
    return GetSortRank(*differenceInA) < GetSortRank(*differenceInB);
  if (a.size() != b.size()) return a.size() < b.size();
  return a > b;  // Lower-case letters have the higher character codes.
}

}  // namespace

std::string_view RecordType::ShortName() const {
  return std::string_view(storedName).substr(storedName.find_last_of(".+") + 1);
}

const RecordType::Member* RecordType::Find(std::string_view name) const {
  auto member = std::ranges::find(members, name, &Member::name);
  return member == members.end() ? nullptr : &*member;
}

std::vector<const RecordType::Member*> RecordType::MembersInSerializationOrder() const {
  std::vector<const Member*> order;
  for (const Member& member : members) order.push_back(&member);
  std::ranges::stable_sort(order, [](const Member* a, const Member* b) {
    if (a->property != b->property) return b->property;  // fields come before properties
    return IsNameBefore(a->name, b->name);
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
