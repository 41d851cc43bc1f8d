#include "Expressions.h"

#include <algorithm>
#include <array>

#include "Value.h"

namespace Plotvane::Compile {
namespace {

using namespace std::string_literals;

constexpr std::array<std::string_view, 17> Signs{"==", "!=", "<=", ">=", "&&", "||", "..", "=", "<",
                                                 ">",  "+",  "-",  "*",  "/",  "%",  "(",  ")"};

bool IsLetter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

/// Reads an expression from left to right, as the player understands it.
class Reader {
 public:
  /// `kind` is "condition" or what else the writer would call it.
  Reader(std::string_view text, std::string kind) : all(text), rest(Trimmed(text)), kind(std::move(kind)) {
    Next();
  }

  void ReadCondition() {
    ReadChoices();
    if (!token.empty()) Fail(token == "and" || token == "or" ? AndOr : "");
    if (hasText && all.find('(') != all.npos) Fail("brackets and a \"text\" don't go together");
  }

  void ReadAssignment() {
    if (token.empty() || !IsLetter(token[0])) Fail("write NAME=VALUE");
    Next();
    if ((token == "+" || token == "-") && rest == token) return;
    if (token == "==") Fail("one = remembers, == compares");
    if (token != "=") Fail("write NAME=VALUE");
    Next();
    if (token.empty()) Fail("nothing stands behind the =");
    ReadValue();
    if (!token.empty()) Fail();
    if (hasFraction) Fail("it can remember whole numbers only");
  }

  Question question;

 private:
  static constexpr const char* AndOr = "write && for \"and\", || for \"or\"";

  [[noreturn]] void Fail(const std::string& why = "") const {
    throw Mistake("This " + kind + " can't be read: " + std::string(Trimmed(all)) +
                  (why.empty() ? "" : "; " + why));
  }

  void Next() {
    rest = Trimmed(rest);
    std::size_t length = 0;
    if (rest.empty()) {
      token = {};
      return;
    }
    if (rest[0] == '"') {
      length = 1;
      while (length < rest.size() && (rest[length] != '"' || rest[length - 1] == '\\')) ++length;
      if (length++ == rest.size()) Fail("a text ends with a second \"");
    } else if (IsLetter(rest[0]) || IsDigit(rest[0])) {
      const bool isNumber = IsDigit(rest[0]);
      while (length < rest.size() && (IsDigit(rest[length]) || (!isNumber && IsLetter(rest[length]))))
        ++length;
      if (isNumber && length + 1 < rest.size() && rest[length] == '.' && IsDigit(rest[length + 1])) {
        while (++length < rest.size() && IsDigit(rest[length])) continue;
      }
    } else {
      const auto sign =
          std::ranges::find_if(Signs, [&](std::string_view each) { return rest.starts_with(each); });
      if (sign == Signs.end() && (rest[0] == '&' || rest[0] == '|')) Fail(AndOr);
      if (sign == Signs.end())
        Fail("names have the letters from a to z only, and texts stand in straight quotes: \"rope\"");
      length = sign->size();
    }
    token = rest.substr(0, length);
    rest.remove_prefix(length);
  }

  bool Take(std::string_view sign) {
    if (token != sign) return false;
    Next();
    return true;
  }

  void ReadChoices() {
    do {
      do {
        ReadComparison();
      } while (Take("&&"));
    } while (Take("||"));
  }

  void ReadComparison() {
    hasFraction = false;
    const char* const begin = token.data();
    const bool isText = ReadValue();
    const std::string_view left = Since(begin);
    const std::string_view sign = token;
    const bool isEquality = sign == "==" || sign == "!=";
    if (!isEquality && sign != "=" && sign != "<" && sign != ">" && sign != "<=" && sign != ">=") {
      if (isText) Fail("a text is compared by == or !=");
      return;
    }
    Next();
    const char* const next = token.data();
    const bool isOtherText = ReadValue();
    if (isEquality) NoteComparison(left, Since(next));
    if (!isEquality && (isText || isOtherText))
      Fail(sign == "=" ? "write == to compare" : "a text is compared by == or !=");
    if (isEquality && hasFraction) Fail("== compares whole numbers only");
  }

  /// What was read from there on.
  std::string_view Since(const char* begin) const {
    const char* const end = token.empty() ? all.data() + all.size() : token.data();
    return Trimmed({begin, static_cast<std::size_t>(end - begin)});
  }

  void NoteComparison(std::string_view one, std::string_view other) {
    if (PlainValue(one)) std::swap(one, other);
    const auto value = PlainValue(other);
    if (value && question.names.contains(std::string(one)))
      question.comparisons.emplace_back(std::string(one), *value);
  }

  /// Texts joined by "..", or a calculation. Whether a text stands in it.
  bool ReadValue() {
    bool isText = false;
    do {
      if (!token.empty() && token[0] == '"') {
        hasText = isText = true;
        if (token.find("&&") != token.npos || token.find("||") != token.npos)
          Fail("a text can't hold && or ||");
        Next();
      } else {
        ReadSum();
      }
    } while (Take(".."));
    return isText;
  }

  void ReadSum() {
    do {
      while (Take("-")) continue;
      if (Take("(")) {
        ReadChoices();
        if (!Take(")")) Fail("a bracket stays open");
      } else if (!token.empty() && (IsLetter(token[0]) || IsDigit(token[0]))) {
        if (IsLetter(token[0])) question.names.emplace(token);
        hasFraction = hasFraction || token.find('.') != token.npos;
        Next();
      } else {
        Fail();
      }
    } while (Take("+") || Take("-") || Take("*") || Take("/") || Take("%"));
  }

  const std::string_view all;
  std::string_view rest, token;
  const std::string kind;
  bool hasText = false, hasFraction = false;
};

}  // namespace

Question ReadCondition(std::string_view text) {
  Reader reader(text, "condition");
  reader.ReadCondition();
  return reader.question;
}

Question ReadAssignment(std::string_view text) {
  Reader reader(text, "line");
  reader.ReadAssignment();
  return reader.question;
}

std::optional<std::string> PlainValue(std::string_view text) {
  text = Trimmed(text);
  if (text.empty()) return {};
  if (text.find_first_not_of("0123456789") == text.npos) return std::string(text);
  const bool isText = text.size() > 1 && text.find('"', 1) == text.size() - 1;
  if (text[0] != '"' || !isText) return {};
  return std::string(text.substr(1, text.size() - 2));
}

}  // namespace Plotvane::Compile
