/*
 * Collects which literals each variable is assigned and checks comparisons against them.
 * Assignments have to be added, and other collections merged in, before the checks, which see only
 * what has been recorded so far. Both checks accept variables without an entry, so callers must
 * detect unknown names separately.
 */
#include "KnownVariables.h"

#include <algorithm>
#include <ranges>

#include "Expressions.h"
#include "MessageText.h"
#include "Value.h"

namespace Plotvane::Compile {
namespace {

bool IsNumber(const std::string& literal) {
  return !literal.empty() && literal.find_first_not_of("0123456789") == literal.npos;
}

/// Returns the value as writers would write it: numbers without quotes.
std::string FormatLiteral(const std::string& literal) {
  return IsNumber(literal) ? literal : Quoted(literal);
}

}  // namespace

// Cuts at the first =, + or -, so "lamp = 1" and "lamp--" both give "lamp". Text without these
// characters is returned whole, trimmed.
std::string_view KnownVariables::GetName(std::string_view assignment) {
  return Trimmed(assignment.substr(0, assignment.find_first_of("=+-")));
}

// Adds the variable of an assignment such as "lamp=1" or "lamp++", and the value if it's a literal.
void KnownVariables::AddAssignment(std::string_view assignment) {
  const std::string name(GetName(assignment));
  if (name.empty()) return;
  Values& values = variables[name];
  const auto equals = assignment.find('=');
  // "lamp=1" stores 1, and so does lamp="1", because quotes are dropped. "lamp++" has no = and
  // "lamp=lamp+1" no literal, so both count as calculated.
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
    // One calculated assignment on either side is enough to rule out a complete list of values.
    values.isCalculated = values.isCalculated || otherValues.isCalculated;
  }
}

std::vector<std::string> KnownVariables::GetNames() const {
  const auto names = std::views::keys(variables);
  return {names.begin(), names.end()};
}

void KnownVariables::CheckValue(const std::string& name, const std::string& value) const {
  const auto found = variables.find(name);
  if (found == variables.end() || found->second.isCalculated) return;
  // A variable that was never set equals both 0 and the empty text.
  const bool isDefault = value.empty() || value == "0";
  const std::set<std::string>& literals = found->second.literals;
  if (isDefault || literals.contains(value)) return;
  // Not empty here: an entry without literals is marked as calculated and has already returned.
  std::vector<std::string> knownValues;
  for (const std::string& literal : literals) knownValues.push_back(FormatLiteral(literal));
  throw StoryError("variable " + Quoted(name) + " is never " + FormatLiteral(value) +
                   "; the story only sets it to " + JoinWithOr(knownValues));
}

void KnownVariables::CheckIsNumber(const std::string& name) const {
  const auto found = variables.find(name);
  if (found == variables.end()) return;
  // Checks literals even if the variable is also calculated. An empty text isn't a number, so it
  // throws, too.
  if (!std::ranges::all_of(found->second.literals, IsNumber))
    throw StoryError("variable " + Quoted(name) +
                     " holds a text, but a condition with parentheses can only compare numbers");
}

}  // namespace Plotvane::Compile
