#include "story/Calculate.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <functional>
#include <limits>
#include <string>
#include <variant>

#include "base/Utf.h"

namespace Plotvane {
namespace {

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
  using Value = std::variant<double, bool, std::string>;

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
      const auto compare = [&](auto holds) { left = holds(ToNumber(left), ToNumber(Sum())); };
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
    // A word that is no variable name is no number, and smaller, larger or equal to none.
    const bool isForeign = std::ranges::any_of(word, [](char c) { return static_cast<signed char>(c) < 0; });
    if (isForeign) return TakeFront(word.size()), std::nan("");
    const double number = ParseNumber(word);
    valid = valid && !std::isnan(number);
    TakeFront(word.size());
    return number;
  }

  template <class Holds>
  static bool Compare(const Value& a, const Value& b, const Holds& holds) {
    if (std::holds_alternative<bool>(a) || std::holds_alternative<bool>(b))
      return holds(ToBool(a), ToBool(b));
    if (std::holds_alternative<double>(a) || std::holds_alternative<double>(b))
      return holds(ToNumber(a), ToNumber(b));
    return holds(std::get<std::string>(a), std::get<std::string>(b));
  }

  static bool ToBool(const Value& value) {
    if (const auto* text = std::get_if<std::string>(&value)) return !text->empty();
    const double number = ToNumber(value);
    return number != 0 && !std::isnan(number);
  }

  static double ToNumber(const Value& value) {
    if (const auto* number = std::get_if<double>(&value)) return *number;
    if (const auto* truth = std::get_if<bool>(&value)) return *truth;
    const std::string_view digits = Trimmed(std::get<std::string>(value));
    return digits.starts_with('-') ? -ParseNumber(digits.substr(1)) : ParseNumber(digits);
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

}  // namespace

int Calculate(std::string_view text) {
  return Calculation(text).Result();
}

}  // namespace Plotvane
