#include "story/ExpressionEvaluator.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <functional>
#include <limits>
#include <optional>
#include <variant>

#include <hb.h>

#include "base/Utf.h"

namespace Plotvane {
namespace {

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

std::optional<int> ParseInt(std::string_view text) {
  text = Trimmed(text);
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  int number = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return number;
}

/// Arithmetic and comparisons of numbers, by the rules of XPath 1.0, in which stories were written.
class Calculation {
 public:
  explicit Calculation(std::string_view text) : rest(text) {}

  /// 0 when the text is no calculation.
  int Result() {
    const Value value = Equality();
    SkipSpace();
    const double number = valid && rest.empty() ? ToNumber(value) : 0;
    if (std::isnan(number)) return 0;
    // What a division by zero has always given.
    if (std::isinf(number)) return std::numeric_limits<int>::min();
    return static_cast<int>(
        std::clamp<double>(number, std::numeric_limits<int>::min(), std::numeric_limits<int>::max()));
  }

 private:
  /// Stands for a word that is no variable name: it equals nothing.
  struct Nothing {};
  using Value = std::variant<double, bool, std::string, Nothing>;

  Value Equality() {
    Value left = Relation();
    for (;;) {
      const bool equal = Take("=");
      if (!equal && !Take("!=")) return left;
      left = Compare(left, Relation(), [equal](const auto& a, const auto& b) { return (a == b) == equal; });
    }
  }

  Value Relation() {
    Value left = Sum();
    for (;;) {
      const auto compare = [&](auto holds) {
        const Value right = Sum();
        left = IsNothing(left) || IsNothing(right) ? false : holds(ToNumber(left), ToNumber(right));
      };
      if (Take("<=")) {
        compare(std::less_equal<double>());
      } else if (Take("<")) {
        compare(std::less<double>());
      } else if (Take(">=")) {
        compare(std::greater_equal<double>());
      } else if (Take(">")) {
        compare(std::greater<double>());
      } else {
        return left;
      }
    }
  }

  Value Sum() {
    Value left = Product();
    for (;;) {
      if (Take("+")) {
        left = ToNumber(left) + ToNumber(Product());
      } else if (Take("-")) {
        left = ToNumber(left) - ToNumber(Product());
      } else {
        return left;
      }
    }
  }

  Value Product() {
    Value left = Operand();
    for (;;) {
      if (Take("*")) {
        left = ToNumber(left) * ToNumber(Operand());
      } else if (Take("/")) {
        left = ToNumber(left) / ToNumber(Operand());
      } else if (Take("%")) {
        left = std::fmod(ToNumber(left), ToNumber(Operand()));
      } else {
        return left;
      }
    }
  }

  Value Operand() {
    if (++depth > 100) valid = false;
    Value value = valid ? NestedOperand() : 0.0;
    --depth;
    return value;
  }

  Value NestedOperand() {
    if (Take("-")) return -ToNumber(Operand());
    if (Take("(")) {
      Value value = Equality();
      valid = valid && Take(")");
      return value;
    }
    if (rest.starts_with('"') || rest.starts_with('\'')) {
      const std::size_t end = rest.find(rest[0], 1);
      valid = end != rest.npos;
      return valid ? std::string(TakeFront(end + 1).substr(1, end - 1)) : Value();
    }
    const std::string_view word = rest.substr(0, rest.find_first_of(" \t\r\n=!<>+-*/%()\"'&|,"));
    valid = !word.empty();
    const bool name = std::ranges::any_of(word, [](char c) { return static_cast<signed char>(c) < 0; });
    if (name) return TakeFront(word.size()), Nothing();
    const double number = ParseNumber(word);
    valid = valid && !std::isnan(number);
    TakeFront(word.size());
    return number;
  }

  template <class Holds>
  static bool Compare(const Value& a, const Value& b, const Holds& holds) {
    if (IsNothing(a) || IsNothing(b)) return false;
    if (std::holds_alternative<bool>(a) || std::holds_alternative<bool>(b))
      return holds(ToBool(a), ToBool(b));
    if (std::holds_alternative<double>(a) || std::holds_alternative<double>(b))
      return holds(ToNumber(a), ToNumber(b));
    return holds(std::get<std::string>(a), std::get<std::string>(b));
  }

  static bool IsNothing(const Value& value) { return std::holds_alternative<Nothing>(value); }

  static bool ToBool(const Value& value) {
    if (const auto* text = std::get_if<std::string>(&value)) return !text->empty();
    const double number = ToNumber(value);
    return number != 0 && !std::isnan(number);
  }

  static double ToNumber(const Value& value) {
    if (const auto* number = std::get_if<double>(&value)) return *number;
    if (const auto* truth = std::get_if<bool>(&value)) return *truth;
    if (const auto* text = std::get_if<std::string>(&value)) {
      const std::string_view digits = Trimmed(*text);
      return digits.starts_with('-') ? -ParseNumber(digits.substr(1)) : ParseNumber(digits);
    }
    return std::nan("");
  }

  /// Digits with at most one decimal point.
  static double ParseNumber(std::string_view text) {
    double number = 0;
    auto [end, error] =
        std::from_chars(text.data(), text.data() + text.size(), number, std::chars_format::fixed);
    const bool plain = !text.empty() && text.find_first_not_of("0123456789.") == text.npos;
    return plain && error == std::errc() && end == text.data() + text.size() ? number : std::nan("");
  }

  bool Take(std::string_view sign) {
    SkipSpace();
    if (!rest.starts_with(sign)) return false;
    rest.remove_prefix(sign.size());
    return true;
  }

  std::string_view TakeFront(std::size_t size) {
    const std::string_view taken = rest.substr(0, size);
    rest.remove_prefix(size);
    return taken;
  }

  void SkipSpace() { rest.remove_prefix(std::min(rest.find_first_not_of(" \t\r\n"), rest.size())); }

  std::string_view rest;
  bool valid = true;
  int depth = 0;
};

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
  return ParseInt(GetValue(name)).value_or(IsTrue(name) ? 1 : 0);
}

std::string ExpressionEvaluator::Eval(std::string_view text) const {
  std::string value;
  for (;;) {
    text = Trimmed(text);
    const std::size_t at = FindConcatenation(text);
    value += EvalOperand(Trimmed(text.substr(0, at)));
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
  return Calculation(numbers).Result();
}

bool ExpressionEvaluator::MathCompare(std::string_view condition) const {
  std::string text(condition);
  ReplaceAll(text, "||", "+");
  ReplaceAll(text, "&&", "*");
  ReplaceAll(text, "==", "=");
  return EvalInt(text) > 0;
}

bool ExpressionEvaluator::Compare(std::string_view text) const {
  while (!text.empty()) {
    if (text.find('(') != text.npos && text.find('"') == text.npos) return MathCompare(text);
    // An operator splits the text only when something stands before it.
    const auto find = [&](std::string_view sign) { return static_cast<std::ptrdiff_t>(text.find(sign)); };
    const auto either = find("||"), both = find("&&"), equal = find("=="), different = find("!=");
    if (either >= 1) {
      if (Compare(text.substr(0, either))) return true;
      text.remove_prefix(either + 2);
    } else if (both >= 1) {
      if (!Compare(text.substr(0, both))) return false;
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
