#include "Memory.h"

#include "Expressions.h"
#include "Value.h"

namespace Plotvane::Compile {

std::string_view Memory::NameIn(std::string_view assignment) {
  return Trimmed(assignment.substr(0, assignment.find_first_of("=+-")));
}

void Memory::Note(std::string_view assignment) {
  const std::string name(NameIn(assignment));
  if (name.empty()) return;
  const auto equals = assignment.find('=');
  const auto value = equals == assignment.npos ? std::nullopt : PlainValue(assignment.substr(equals + 1));
  Values& values = names[name];
  if (value) {
    values.known.insert(*value);
  } else {
    values.isCalculated = true;
  }
}

void Memory::Add(const Memory& other) {
  for (const auto& [name, values] : other.names) {
    Values& mine = names[name];
    mine.known.insert(values.known.begin(), values.known.end());
    mine.isCalculated = mine.isCalculated || values.isCalculated;
  }
}

void Memory::Check(const std::string& name, const std::string& value) const {
  const auto found = names.find(name);
  // What was never decided is 0, and an empty text.
  if (found == names.end() || found->second.isCalculated || value.empty() || value == "0") return;
  const std::set<std::string>& known = found->second.known;
  if (known.contains(value)) return;
  std::string all;
  for (const std::string& each : known) all += (all.empty() ? "\"" : ", \"") + each + "\"";
  throw Mistake(name + " is never \"" + value + "\", only " + all);
}

}  // namespace Plotvane::Compile
