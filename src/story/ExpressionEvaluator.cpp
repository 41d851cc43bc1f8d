#include "story/ExpressionEvaluator.h"

#include <algorithm>

#include <hb.h>

#include "base/Log.h"
#include "base/Utf.h"
#include "story/Calculate.h"

namespace Plotvane {
namespace {

/// Bytes of an expression, far beyond any that people write: the time to read one grows with its square.
constexpr std::size_t LongestExpression = 16'000;
/// Bytes of a value: one that doubles itself in a loop would soon fill the memory.
constexpr std::size_t LongestValue = 64'000;

bool IsReadable(std::string_view expression) {
  if (expression.size() <= LongestExpression) return true;
  Log::Warning("An expression of " + std::to_string(expression.size()) + " characters is left out");
  return false;
}

bool IsTrue(std::string_view name) {
  return name == "true" || name == "True" || name == "TRUE";
}

bool IsNumeric(char32_t c) {
  if (c < 0x80) return c >= '0' && c <= '9';
  const auto category = hb_unicode_general_category(hb_unicode_funcs_get_default(), c);
  return category == HB_UNICODE_GENERAL_CATEGORY_DECIMAL_NUMBER ||
         category == HB_UNICODE_GENERAL_CATEGORY_LETTER_NUMBER ||
         category == HB_UNICODE_GENERAL_CATEGORY_OTHER_NUMBER;
}

void ReplaceAll(std::string& text, std::string_view from, std::string_view to) {
  for (std::size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size())
    text.replace(at, from.size(), to);
}

/// The first ".." outside quotes.
std::size_t FindConcatenation(std::string_view text) {
  bool quoted = false;
  std::size_t counted = 0;
  for (std::size_t at = 0; (at = text.find("..", at)) != text.npos; at += 2) {
    for (; counted < at; ++counted) {
      if (text[counted] == '"' && (counted == 0 || text[counted - 1] != '\\')) quoted = !quoted;
    }
    if (!quoted) return at;
  }
  return text.npos;
}

bool IsEquals(const std::string& a, const std::string& b) {
  return a == b || (a.empty() && b == "0") || (a == "0" && b.empty());
}

}  // namespace

std::string ExpressionEvaluator::GetValue(std::string_view name) const {
  if (auto found = variables.find(std::string(name)); found != variables.end() && !name.empty())
    return found->second;
  return IsTrue(name) ? "1" : "";
}

int ExpressionEvaluator::GetInt(std::string_view name) const {
  return ToInt(GetValue(name)).value_or(IsTrue(name) ? 1 : 0);
}

std::string ExpressionEvaluator::Eval(std::string_view text) const {
  std::string value;
  for (;;) {
    text = Trimmed(text);
    const std::size_t at = FindConcatenation(text);
    value += EvalOperand(Trimmed(text.substr(0, at)));
    if (value.size() > LongestValue) {
      Log::Warning("A value of more than " + std::to_string(LongestValue) + " characters is cut");
      value.resize(LongestValue);
      return SanitizeUtf8(value);
    }
    if (at == text.npos) return value;
    text.remove_prefix(at + 2);
  }
}

std::string ExpressionEvaluator::EvalOperand(std::string_view text) const {
  if (text.starts_with('"') && text.ends_with('"')) {
    std::string quoted(text.size() > 2 ? text.substr(1, text.size() - 2) : "");
    ReplaceAll(quoted, "\\\"", "\"");
    return quoted;
  }
  if (text.find_first_of("*+-/%|&()") != text.npos) return std::to_string(EvalInt(text));
  if (std::ranges::all_of(ToUtf32(text), IsNumeric)) return std::string(text);
  return GetValue(text);
}

int ExpressionEvaluator::EvalInt(std::string_view text) const {
  const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; };
  const auto isNamePart = [&](char c) { return isLetter(c) || (c >= '0' && c <= '9'); };
  std::string numbers;
  for (auto at = text.begin(); at != text.end();) {
    if (isLetter(*at)) {
      const auto end = std::find_if_not(at, text.end(), isNamePart);
      numbers += std::to_string(GetInt({at, end}));
      at = end;
    } else {
      numbers += *at++;
    }
  }
  return Calculate(numbers);
}

bool ExpressionEvaluator::MathCompare(std::string_view condition) const {
  std::string text(condition);
  ReplaceAll(text, "||", "+");
  ReplaceAll(text, "&&", "*");
  ReplaceAll(text, "==", "=");
  return EvalInt(text) > 0;
}

bool ExpressionEvaluator::Compare(std::string_view condition) const {
  return IsReadable(condition) && CompareReadable(condition);
}

bool ExpressionEvaluator::CompareReadable(std::string_view text) const {
  while (!text.empty()) {
    if (text.find('(') != text.npos && text.find('"') == text.npos) return MathCompare(text);
    // An operator splits the text only when something stands before it.
    const auto find = [&](std::string_view sign) { return static_cast<std::ptrdiff_t>(text.find(sign)); };
    const auto either = find("||"), both = find("&&"), equal = find("=="), different = find("!=");
    if (either >= 1) {
      if (CompareReadable(text.substr(0, either))) return true;
      text.remove_prefix(either + 2);
    } else if (both >= 1) {
      if (!CompareReadable(text.substr(0, both))) return false;
      text.remove_prefix(both + 2);
    } else if (equal >= 1 || different >= 1) {
      const bool negate = equal < 1 || (different >= 0 && different < equal);
      const auto at = negate ? different : equal;
      return IsEquals(Eval(text.substr(0, at)), Eval(text.substr(at + 2))) != negate;
    } else {
      return MathCompare(text);
    }
  }
  return false;
}

bool ExpressionEvaluator::Execute(std::string_view text) {
  if (!IsReadable(text)) return false;
  if (const std::size_t at = text.find('='); at != text.npos && at > 0) {
    const std::string_view name = Trimmed(text.substr(0, at));
    if (name.empty()) return false;
    variables[std::string(name)] = Eval(text.substr(at + 1));
    return true;
  }
  text = Trimmed(text);
  if (!text.ends_with("++") && !text.ends_with("--")) return false;
  const int step = text.ends_with("++") ? 1 : -1;
  const std::string_view name = Trimmed(text.substr(0, text.size() - 2));
  if (name.empty()) return false;
  // Runs over into the negative, as it does for the stories' authors.
  variables[std::string(name)] = std::to_string(static_cast<int>(static_cast<unsigned>(GetInt(name)) + step));
  return true;
}

}  // namespace Plotvane
