#include "KnownVariables.h"

#include <algorithm>

#include "Expressions.h"
#include "Value.h"

namespace Plotvane::Compile {

std::string_view KnownVariables::GetName(std::string_view assignment) {
  return Trimmed(assignment.substr(0, assignment.find_first_of("=+-")));
}

void KnownVariables::AddAssignment(std::string_view assignment) {
  const std::string name(GetName(assignment));
  if (name.empty()) return;
  Values& values = variables[name];
  const auto equals = assignment.find('=');
  const auto literal = equals == assignment.npos ? std::nullopt : ParseLiteral(assignment.substr(equals + 1));
  if (literal) {
    values.literals.insert(*literal);
  } else {
    values.isCalculated = true;
  }
}

void KnownVariables::Merge(const KnownVariables& other) {
  for (const auto& [name, otherValues] : other.variables) {
    Values& values = variables[name];
    values.literals.insert(otherValues.literals.begin(), otherValues.literals.end());
    values.isCalculated = values.isCalculated || otherValues.isCalculated;
  }
}

void KnownVariables::CheckValue(const std::string& name, const std::string& value) const {
  const auto found = variables.find(name);
  if (found == variables.end() || found->second.isCalculated) return;
  // A variable that was never set equals both 0 and the empty text.
  const bool isDefault = value.empty() || value == "0";
  const std::set<std::string>& literals = found->second.literals;
  if (isDefault || literals.contains(value)) return;
  std::string list;
  for (const std::string& literal : literals) list += (list.empty() ? "\"" : ", \"") + literal + "\"";
  throw StoryError("variable \"" + name + "\" is never \"" + value + "\", only " + list);
}

void KnownVariables::CheckIsNumber(const std::string& name) const {
  const auto found = variables.find(name);
  if (found == variables.end()) return;
  const auto isText = [](const std::string& literal) {
    return literal.empty() || literal.find_first_not_of("0123456789") != literal.npos;
  };
  if (std::ranges::any_of(found->second.literals, isText))
    throw StoryError("variable \"" + name +
                     "\" holds a text, but a condition with parentheses can only compare numbers");
}

}  // namespace Plotvane::Compile
