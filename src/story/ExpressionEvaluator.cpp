#include "story/ExpressionEvaluator.h"

#include <algorithm>
#include <optional>

#include <hb.h>

#include "base/Log.h"
#include "base/Utf.h"
#include "story/Calculate.h"

namespace Plotvane {
namespace {

/// Limits the evaluation time and the depth of recursion, which grow with the length of an expression. The
/// expressions of real stories are far shorter.
constexpr std::size_t MaxExpressionBytes = 16'000;
/// Without a limit, a loop that doubles the length of a string in each iteration would exhaust memory.
constexpr std::size_t MaxValueBytes = 64'000;
constexpr std::string_view ConcatenationOperator = "..";

bool IsWithinLengthLimit(std::string_view expression) {
  if (expression.size() <= MaxExpressionBytes) return true;
  Log::Warning("Ignoring an expression of " + std::to_string(expression.size()) + " bytes: the limit is " +
               std::to_string(MaxExpressionBytes));
  return false;
}

bool IsTrueLiteral(std::string_view name) {
  return name == "true" || name == "True" || name == "TRUE";
}

/// Whether a character is a digit or number in any script, such as "½".
bool IsNumeric(char32_t c) {
  if (c < 0x80) return c >= '0' && c <= '9';
  const auto category = hb_unicode_general_category(hb_unicode_funcs_get_default(), c);
  return category == HB_UNICODE_GENERAL_CATEGORY_DECIMAL_NUMBER ||
         category == HB_UNICODE_GENERAL_CATEGORY_LETTER_NUMBER ||
         category == HB_UNICODE_GENERAL_CATEGORY_OTHER_NUMBER;
}

bool IsNameStart(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}

bool IsNamePart(char c) {
  return IsNameStart(c) || (c >= '0' && c <= '9');
}

/// Returns the position of the first concatenation operator outside of quotes, or npos.
std::size_t FindConcatenation(std::string_view text) {
  bool isQuoted = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const bool isEscaped = i > 0 && text[i - 1] == '\\';
    if (text[i] == '"' && !isEscaped) isQuoted = !isQuoted;
    if (!isQuoted && text.substr(i).starts_with(ConcatenationOperator)) return i;
  }
  return text.npos;
}

struct Operands {
  std::string_view left, right;
};

/// Splits a text at the first occurrence of an operator. Returns nothing if the text doesn't contain the
/// operator or starts with it.
std::optional<Operands> SplitAtOperator(std::string_view text, std::string_view operatorSymbol) {
  const std::size_t position = text.find(operatorSymbol);
  if (position == text.npos || position == 0) return std::nullopt;
  return Operands{text.substr(0, position), text.substr(position + operatorSymbol.size())};
}

struct Comparison {
  std::string_view left, right;
  /// True for `a == b`, false for `a != b`.
  bool isEquality;
};

/// Splits a comparison at the first `==` or `!=`. Returns nothing if the text isn't a comparison.
std::optional<Comparison> ParseComparison(std::string_view text) {
  const std::size_t equality = text.find("=="), inequality = text.find("!=");
  const auto hasLeftSide = [&](std::size_t position) { return position != text.npos && position > 0; };
  if (!hasLeftSide(equality) && !hasLeftSide(inequality)) return std::nullopt;
  const bool isEquality = hasLeftSide(equality) && equality < inequality;
  const std::size_t position = isEquality ? equality : inequality;
  return Comparison{text.substr(0, position), text.substr(position + 2), isEquality};
}

std::string TruncateValue(std::string value) {
  Log::Warning("The value of a story variable is too long and was cut to " + std::to_string(MaxValueBytes) +
               " bytes");
  value.resize(MaxValueBytes);
  // `resize` may have split a multi-byte character.
  return SanitizeUtf8(value);
}

/// An unset variable equals 0.
bool AreEqual(const std::string& a, const std::string& b) {
  return a == b || (a.empty() && b == "0") || (a == "0" && b.empty());
}

}  // namespace

// --- Conditions

bool ExpressionEvaluator::Compare(std::string_view condition) const {
  return IsWithinLengthLimit(condition) && EvaluateCondition(condition);
}

// Evaluates a condition in one of two ways:
//
// - A condition with parentheses but without quotes is a single arithmetic expression. Comparisons have the
//   lowest precedence: `a==1 && (b==2)` means `a == (1 && (b==2))`. Existing stories rely on this.
// - Any other condition is split at its first `||`, or at its first `&&` if it has no `||`, even inside
//   parentheses: `(a == "x" || b) && c` becomes `(a == "x"` and `b) && c`. The parts follow the same rules.
bool ExpressionEvaluator::EvaluateCondition(std::string_view text) const {
  if (text.empty()) return false;
  const bool hasParentheses = text.find('(') != text.npos;
  // Don't evaluate string literals as arithmetic: the words in them would be replaced with the values of
  // variables.
  const bool hasQuotes = text.find('"') != text.npos;
  if (hasParentheses && !hasQuotes) return EvaluatesToPositiveNumber(text);

  // `||` has a lower precedence than `&&`, so the text is split there first.
  if (const auto operands = SplitAtOperator(text, "||"))
    return EvaluateCondition(operands->left) || EvaluateCondition(operands->right);
  if (const auto operands = SplitAtOperator(text, "&&"))
    return EvaluateCondition(operands->left) && EvaluateCondition(operands->right);
  return EvaluateComparison(text);
}

// Evaluates `a == b`, `a != b`, or a condition without these operators. Only the first operator counts: all
// text after it is its right operand.
bool ExpressionEvaluator::EvaluateComparison(std::string_view text) const {
  const std::optional<Comparison> comparison = ParseComparison(text);
  if (!comparison) return EvaluatesToPositiveNumber(text);
  const bool areEqual = AreEqual(EvaluateToString(comparison->left), EvaluateToString(comparison->right));
  return comparison->isEquality ? areEqual : !areEqual;
}

bool ExpressionEvaluator::EvaluatesToPositiveNumber(std::string_view condition) const {
  // `Calculate` has no logical operators. With 1 for true and 0 for false, a sum is positive if either
  // operand is true, a product if both are.
  std::string text(condition);
  ReplaceAll(text, "||", "+");
  ReplaceAll(text, "&&", "*");
  ReplaceAll(text, "==", "=");
  return EvaluateArithmetic(text) > 0;
}

// --- Values

// Evaluates operands that are joined by the concatenation operator: `"Dear " .. name`.
std::string ExpressionEvaluator::EvaluateToString(std::string_view expression) const {
  std::string value;
  for (;;) {
    const std::size_t operatorPosition = FindConcatenation(expression);
    value += EvaluateOperand(Trimmed(expression.substr(0, operatorPosition)));
    if (value.size() > MaxValueBytes) return TruncateValue(std::move(value));
    const bool isLastOperand = operatorPosition == expression.npos;
    if (isLastOperand) return value;
    expression.remove_prefix(operatorPosition + ConcatenationOperator.size());
  }
}

// Evaluates a string literal, an arithmetic expression, a number or a variable.
std::string ExpressionEvaluator::EvaluateOperand(std::string_view text) const {
  if (text.starts_with('"') && text.ends_with('"')) {
    std::string content(text.size() > 2 ? text.substr(1, text.size() - 2) : "");
    ReplaceAll(content, "\\\"", "\"");
    return content;
  }
  const bool isArithmetic = text.find_first_of("*+-/%|&()") != text.npos;
  if (isArithmetic) return std::to_string(EvaluateArithmetic(text));
  if (std::ranges::all_of(ToUtf32(text), IsNumeric)) return std::string(text);
  return GetValue(text);
}

// Evaluates an arithmetic expression such as `x * 2`. Replaces variables with their values first: `5 * 2`.
int ExpressionEvaluator::EvaluateArithmetic(std::string_view text) const {
  std::string expression;
  auto position = text.begin();
  while (position != text.end()) {
    if (IsNameStart(*position)) {
      const auto nameEnd = std::find_if_not(position, text.end(), IsNamePart);
      expression += std::to_string(GetInt({position, nameEnd}));
      position = nameEnd;
    } else {
      expression += *position;
      ++position;
    }
  }
  return Calculate(expression);
}

std::string ExpressionEvaluator::GetValue(std::string_view name) const {
  const auto variable = variables.find(std::string(name));
  if (variable != variables.end() && !name.empty()) return variable->second;
  return IsTrueLiteral(name) ? "1" : "";
}

int ExpressionEvaluator::GetInt(std::string_view name) const {
  return ToInt(GetValue(name)).value_or(IsTrueLiteral(name) ? 1 : 0);
}

// --- Assignments

// Runs an assignment: `name = value`, `name++` or `name--`. Returns false if the text is something else.
bool ExpressionEvaluator::Execute(std::string_view text) {
  if (!IsWithinLengthLimit(text)) return false;
  if (const auto assignment = SplitAtOperator(text, "=")) {
    const std::string_view name = Trimmed(assignment->left);
    if (name.empty()) return false;
    variables[std::string(name)] = EvaluateToString(assignment->right);
    return true;
  }

  text = Trimmed(text);
  const bool isIncrement = text.ends_with("++"), isDecrement = text.ends_with("--");
  if (!isIncrement && !isDecrement) return false;
  const std::string_view name = Trimmed(text.substr(0, text.size() - 2));
  if (name.empty()) return false;
  AddToVariable(name, isIncrement ? 1 : -1);
  return true;
}

void ExpressionEvaluator::AddToVariable(std::string_view name, int change) {
  // Unsigned numbers wrap around, so that the largest integer + 1 is the smallest one. Signed overflow would
  // be undefined behavior.
  const unsigned sum = static_cast<unsigned>(GetInt(name)) + static_cast<unsigned>(change);
  variables[std::string(name)] = std::to_string(static_cast<int>(sum));
}

}  // namespace Plotvane
