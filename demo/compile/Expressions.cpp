#include "Expressions.h"

#include <array>

#include "Value.h"

namespace Plotvane::Compile {
namespace {

/// Longer operators first: "<=" must not be read as "<".
constexpr std::array<std::string_view, 17> Operators{"==", "!=", "<=", ">=", "&&", "||", "..", "=", "<",
                                                     ">",  "+",  "-",  "*",  "/",  "%",  "(",  ")"};

/// The parser is recursive: without a limit, a malicious story could overflow the stack.
constexpr int MaxOpenParentheses = 100;

bool IsLetter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

/// A recursive descent parser for the expressions that the engine can evaluate:
///
///     condition  = comparison { ("&&" | "||") comparison }
///     comparison = value [ ("==" | "!=" | "<" | ">" | "<=" | ">=") value ]
///     value      = operand { ".." operand }            ".." joins texts
///     operand    = "text" | sum
///     sum        = term { ("+" | "-" | "*" | "/" | "%") term }
///     term       = { "-" } ( name | number | "(" condition ")" )
///     assignment = name "=" value | name "++" | name "--"
class ExpressionParser {
 public:
  /// `kind` names the expression in error messages.
  ExpressionParser(std::string_view text, std::string kind)
      : wholeText(text), rest(Trimmed(text)), kind(std::move(kind)) {
    ReadToken();
  }

  /// Throws if the text isn't a valid condition.
  void ParseWholeCondition() {
    ParseCondition();
    if (token == "and" || token == "or") Fail(AndOrHint);
    if (!token.empty()) FailAtToken();
    uses.needsNumbers = wholeText.find('(') != wholeText.npos;
    if (uses.needsNumbers && hasText) Fail("a condition with parentheses can only compare numbers, not text");
  }

  /// Throws if the text isn't a valid assignment.
  void ParseWholeAssignment() {
    if (token.empty() || !IsLetter(token[0])) Fail("expected NAME=VALUE");
    ReadToken();
    const bool isIncrement = (token == "+" || token == "-") && rest == token;
    if (isIncrement) return;
    if (token == "==") Fail("use = to set a variable; == compares");
    if (token != "=") Fail("expected NAME=VALUE");
    ReadToken();
    if (token.empty()) Fail("missing value after =");
    ParseValue();
    if (!token.empty()) FailAtToken();
    if (hasFraction) Fail("variables can only store whole numbers");
    if (hasConditionOperator) Fail("a value can't be calculated with ==, && or ||; use \"if\" instead");
  }

  VariableUses uses;
  /// The tokens that were read so far, with parentheses around the operands of && and ||.
  std::string parenthesized;

 private:
  static constexpr const char* AndOrHint = "write && for \"and\", || for \"or\"";

  [[noreturn]] void Fail(const std::string& reason) const {
    throw StoryError("invalid " + kind + " '" + std::string(Trimmed(wholeText)) + "': " + reason);
  }

  [[noreturn]] void FailAtToken() const {
    Fail(token.empty() ? "missing value at the end" : "unexpected '" + std::string(token) + "'");
  }

  // --- Tokens

  /// Moves the next token from `rest` to `token`. At the end of the text, `token` becomes empty.
  void ReadToken() {
    parenthesized += token;
    rest = Trimmed(rest);
    const std::size_t length = rest.empty() ? 0 : GetTokenLength();
    token = rest.substr(0, length);
    rest.remove_prefix(length);
  }

  std::size_t GetTokenLength() const {
    if (rest[0] == '"') return GetQuotedTextLength();
    if (IsDigit(rest[0])) return GetNumberLength();
    if (IsLetter(rest[0])) return GetNameLength();
    for (const std::string_view each : Operators) {
      if (rest.starts_with(each)) return each.size();
    }
    if (rest[0] == '&' || rest[0] == '|') Fail(AndOrHint);
    Fail("names consist of A-Z, a-z, 0-9 and _, and text needs straight quotes: \"rope\"");
  }

  std::size_t GetQuotedTextLength() const {
    for (std::size_t i = 1; i < rest.size(); ++i) {
      const bool isEscaped = rest[i - 1] == '\\';
      if (rest[i] == '"' && !isEscaped) return i + 1;
    }
    Fail("missing closing quote");
  }

  std::size_t GetNumberLength() const {
    const std::size_t wholeLength = CountDigits(0);
    const std::size_t fractionLength =
        wholeLength < rest.size() && rest[wholeLength] == '.' ? CountDigits(wholeLength + 1) : 0;
    return fractionLength > 0 ? wholeLength + 1 + fractionLength : wholeLength;
  }

  std::size_t CountDigits(std::size_t begin) const {
    std::size_t end = begin;
    while (end < rest.size() && IsDigit(rest[end])) ++end;
    return end - begin;
  }

  std::size_t GetNameLength() const {
    std::size_t length = 0;
    while (length < rest.size() && (IsLetter(rest[length]) || IsDigit(rest[length]))) ++length;
    return length;
  }

  /// If the current token is this operator, reads the next token and returns true.
  bool Accept(std::string_view operatorText) {
    if (token != operatorText) return false;
    ReadToken();
    return true;
  }

  /// Returns the text between `begin` and the current token.
  std::string_view GetTextSince(const char* begin) const {
    const char* const end = token.empty() ? wholeText.data() + wholeText.size() : token.data();
    return Trimmed({begin, static_cast<std::size_t>(end - begin)});
  }

  // --- Grammar rules

  /// Also adds to `parenthesized` the parentheses that the engine needs.
  void ParseCondition() {
    const std::size_t begin = parenthesized.size();
    const bool isComparison = ParseComparison();
    if (token != "&&" && token != "||") return;
    hasConditionOperator = true;
    ParenthesizeSince(begin, isComparison);
    while (Accept("&&") || Accept("||")) {
      const std::size_t operandBegin = parenthesized.size();
      const bool isOperandComparison = ParseComparison();
      ParenthesizeSince(operandBegin, isOperandComparison);
    }
    // The engine adds up true operands of ||.
    parenthesized += ">0";
  }

  /// Puts parentheses around everything from `begin` on in `parenthesized`.
  void ParenthesizeSince(std::size_t begin, bool isComparison) {
    parenthesized.insert(begin, "(");
    // A single value counts as true if it's positive.
    parenthesized += isComparison ? ")" : ">0)";
  }

  /// Returns false if there is only a single value.
  bool ParseComparison() {
    hasFraction = false;
    const char* const leftBegin = token.data();
    const bool isLeftText = ParseValue();
    const std::string_view left = GetTextSince(leftBegin);

    const std::string_view comparison = token;
    const bool isEquality = comparison == "==" || comparison == "!=";
    const bool isOrder = comparison == "<" || comparison == ">" || comparison == "<=" || comparison == ">=";
    const bool isAssignment = comparison == "=";
    if (!isEquality && !isOrder && !isAssignment) {
      if (isLeftText) Fail(TextComparisonHint);
      return false;
    }
    if (comparison == "==") hasConditionOperator = true;
    ReadToken();
    const char* const rightBegin = token.data();
    const bool isRightText = ParseValue();

    if (isEquality) {
      AddComparison(left, GetTextSince(rightBegin));
      if (hasFraction) Fail("== and != compare only whole numbers and text");
    } else if (isLeftText || isRightText) {
      Fail(isAssignment ? "use == to compare" : TextComparisonHint);
    }
    return true;
  }

  /// If a variable is compared with a literal, adds both to `uses.comparisons`.
  void AddComparison(std::string_view left, std::string_view right) {
    const bool isLiteralFirst = ParseLiteral(left).has_value();
    const std::string name(isLiteralFirst ? right : left);
    const auto literal = ParseLiteral(isLiteralFirst ? left : right);
    if (literal && uses.names.contains(name)) uses.comparisons.emplace_back(name, *literal);
  }

  /// Returns whether the value is a text, and not a number or variable.
  bool ParseValue() {
    bool isText = ParseOperand();
    while (Accept("..")) {
      hasText = true;
      ParseOperand();
      isText = true;
    }
    return isText;
  }

  /// Returns whether the operand is a quoted text.
  bool ParseOperand() {
    const bool isText = token.starts_with('"');
    if (isText) {
      ParseText();
    } else {
      ParseSum();
    }
    return isText;
  }

  void ParseText() {
    hasText = true;
    // The engine splits conditions at these operators, even inside quotes.
    if (token.find("&&") != token.npos || token.find("||") != token.npos)
      Fail("quoted text can't contain && or ||");
    ReadToken();
  }

  void ParseSum() {
    do {
      ParseTerm();
    } while (Accept("+") || Accept("-") || Accept("*") || Accept("/") || Accept("%"));
  }

  /// Parses a variable, a number or an expression in parentheses, with any number of minus signs in front.
  void ParseTerm() {
    while (Accept("-")) continue;
    if (Accept("(")) {
      if (++openParentheses > MaxOpenParentheses) Fail("too many nested parentheses");
      ParseCondition();
      if (!Accept(")")) Fail("missing )");
      --openParentheses;
      return;
    }
    const bool isName = !token.empty() && IsLetter(token[0]);
    const bool isNumber = !token.empty() && IsDigit(token[0]);
    if (!isName && !isNumber) FailAtToken();
    if (isName) uses.names.emplace(token);
    if (isNumber && token.find('.') != token.npos) hasFraction = true;
    ReadToken();
  }

  static constexpr const char* TextComparisonHint = "text can only be compared with == or !=";

  const std::string_view wholeText;
  std::string_view rest, token;
  const std::string kind;
  int openParentheses = 0;
  /// Whether the expression contains a quoted text or joins texts.
  bool hasText = false;
  /// Whether the expression contains ==, && or ||.
  bool hasConditionOperator = false;
  /// Whether the current comparison contains a number such as 1.5.
  bool hasFraction = false;
};

}  // namespace

VariableUses ParseCondition(std::string_view text) {
  ExpressionParser parser(text, "condition");
  parser.ParseWholeCondition();
  return parser.uses;
}

VariableUses ParseAssignment(std::string_view text) {
  ExpressionParser parser(text, "assignment");
  parser.ParseWholeAssignment();
  return parser.uses;
}

std::string ParenthesizeComparisons(const std::string& condition) {
  if (condition.find('(') == condition.npos) return condition;
  ExpressionParser parser(condition, "condition");
  parser.ParseWholeCondition();
  return parser.parenthesized;
}

std::optional<std::string> ParseLiteral(std::string_view text) {
  text = Trimmed(text);
  if (text.empty()) return {};
  if (text.find_first_not_of("0123456789") == text.npos) return std::string(text);
  const bool isQuotedText = text.size() > 1 && text[0] == '"' && text.find('"', 1) == text.size() - 1;
  if (!isQuotedText) return {};
  return std::string(text.substr(1, text.size() - 2));
}

}  // namespace Plotvane::Compile
