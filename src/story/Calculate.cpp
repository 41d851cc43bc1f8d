#include "story/Calculate.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <string>
#include <variant>

#include "base/Utf.h"

namespace Plotvane {
namespace {

/// Recursive-descent parser that evaluates an expression while reading it. Each level of operator precedence
/// has its own function, which calls the function of the next higher level to read the operands.
class ExpressionParser {
 public:
  explicit ExpressionParser(std::string_view text) : unparsed(text) {}

  int Evaluate() {
    const Value value = ParseEquality();
    SkipWhitespace();
    const bool isValid = valid && unparsed.empty();
    return isValid ? ToInteger(ToNumber(value)) : 0;
  }

 private:
  using Value = std::variant<double, bool, std::string>;

  /// Deeper nesting is an error: it would overflow the stack.
  static constexpr int MaxDepth = 100;

  /// Evaluates a whole expression. `=` and `!=` have the lowest precedence.
  Value ParseEquality() {
    Value left = ParseRelation();
    for (;;) {
      if (Accept("=")) {
        left = AreEqual(left, ParseRelation());
      } else if (Accept("!=")) {
        left = !AreEqual(left, ParseRelation());
      } else {
        return left;
      }
    }
  }

  /// Evaluates a comparison such as `1 + 2 < 4`, or a single sum.
  Value ParseRelation() {
    Value left = ParseSum();
    for (;;) {
      if (Accept("<=")) {
        left = ToNumber(left) <= ToNumber(ParseSum());
      } else if (Accept("<")) {
        left = ToNumber(left) < ToNumber(ParseSum());
      } else if (Accept(">=")) {
        left = ToNumber(left) >= ToNumber(ParseSum());
      } else if (Accept(">")) {
        left = ToNumber(left) > ToNumber(ParseSum());
      } else {
        return left;
      }
    }
  }

  /// Evaluates a sum such as `1 + 2 * 3`, or a single product.
  Value ParseSum() {
    Value left = ParseProduct();
    for (;;) {
      if (Accept("+")) {
        left = ToNumber(left) + ToNumber(ParseProduct());
      } else if (Accept("-")) {
        left = ToNumber(left) - ToNumber(ParseProduct());
      } else {
        return left;
      }
    }
  }

  /// Evaluates a product such as `2 * (3 + 4)`, or a single operand.
  Value ParseProduct() {
    Value left = ParseOperand();
    for (;;) {
      if (Accept("*")) {
        left = ToNumber(left) * ToNumber(ParseOperand());
      } else if (Accept("/")) {
        left = ToNumber(left) / ToNumber(ParseOperand());
      } else if (Accept("%")) {
        left = std::fmod(ToNumber(left), ToNumber(ParseOperand()));
      } else {
        return left;
      }
    }
  }

  /// Evaluates a number, a string or an expression in parentheses, each with an optional minus sign.
  Value ParseOperand() {
    ++depth;
    if (depth > MaxDepth) valid = false;
    Value value = valid ? ParseNestedOperand() : 0.0;
    --depth;
    return value;
  }

  Value ParseNestedOperand() {
    if (Accept("-")) return -ToNumber(ParseOperand());
    if (Accept("(")) {
      Value value = ParseEquality();
      valid = valid && Accept(")");
      return value;
    }
    const bool isQuoted = unparsed.starts_with('"') || unparsed.starts_with('\'');
    if (isQuoted) return ParseStringLiteral();
    return ParseNumberOrName();
  }

  Value ParseStringLiteral() {
    const char quote = unparsed.front();
    const std::size_t end = unparsed.find(quote, 1);
    if (end == unparsed.npos) {
      valid = false;
      return 0.0;
    }
    const std::string_view text = unparsed.substr(1, end - 1);
    unparsed.remove_prefix(end + 1);
    return std::string(text);
  }

  double ParseNumberOrName() {
    const std::string_view word = unparsed.substr(0, unparsed.find_first_of(" \t\r\n=!<>+-*/%()\"'&|,"));
    unparsed.remove_prefix(word.size());
    // Names with non-ASCII letters evaluate to NaN, like unknown names in XPath. The caller has already
    // replaced all other variables with their values.
    const auto isNonAscii = [](char c) { return static_cast<unsigned char>(c) >= 0x80; };
    if (std::ranges::any_of(word, isNonAscii)) return std::nan("");
    const double number = ParseNumber(word);
    if (std::isnan(number)) valid = false;
    return number;
  }

  /// Compares two values as booleans if one of them is a boolean, otherwise as numbers if one is a number.
  static bool AreEqual(const Value& a, const Value& b) {
    if (std::holds_alternative<bool>(a) || std::holds_alternative<bool>(b)) return ToBool(a) == ToBool(b);
    if (std::holds_alternative<double>(a) || std::holds_alternative<double>(b))
      return ToNumber(a) == ToNumber(b);
    return std::get<std::string>(a) == std::get<std::string>(b);
  }

  static bool ToBool(const Value& value) {
    if (const auto* text = std::get_if<std::string>(&value)) return !text->empty();
    const double number = ToNumber(value);
    return number != 0 && !std::isnan(number);
  }

  /// Returns NaN for a text that isn't a number.
  static double ToNumber(const Value& value) {
    if (const auto* number = std::get_if<double>(&value)) return *number;
    if (const auto* boolean = std::get_if<bool>(&value)) return *boolean ? 1 : 0;
    const std::string_view digits = Trimmed(std::get<std::string>(value));
    return digits.starts_with('-') ? -ParseNumber(digits.substr(1)) : ParseNumber(digits);
  }

  static int ToInteger(double number) {
    constexpr int min = std::numeric_limits<int>::min(), max = std::numeric_limits<int>::max();
    if (std::isnan(number)) return 0;
    // Compatible with existing stories: a division by zero gives the smallest integer.
    if (std::isinf(number)) return min;
    return static_cast<int>(std::clamp<double>(number, min, max));
  }

  /// Reads digits with at most one decimal point. Returns NaN for any other text.
  static double ParseNumber(std::string_view text) {
    const bool hasOnlyDigits = !text.empty() && text.find_first_not_of("0123456789.") == text.npos;
    if (!hasOnlyDigits) return std::nan("");
    double number = 0;
    const char* const textEnd = text.data() + text.size();
    const auto [end, error] = std::from_chars(text.data(), textEnd, number, std::chars_format::fixed);
    return error == std::errc() && end == textEnd ? number : std::nan("");
  }

  /// Skips whitespace and then `token`. Returns false if another token follows.
  bool Accept(std::string_view token) {
    SkipWhitespace();
    if (!unparsed.starts_with(token)) return false;
    unparsed.remove_prefix(token.size());
    return true;
  }

  void SkipWhitespace() {
    const std::size_t length = std::min(unparsed.find_first_not_of(" \t\r\n"), unparsed.size());
    unparsed.remove_prefix(length);
  }

  std::string_view unparsed;
  /// Set to false by the first syntax error.
  bool valid = true;
  int depth = 0;
};

}  // namespace

int Calculate(std::string_view text) {
  return ExpressionParser(text).Evaluate();
}

}  // namespace Plotvane
