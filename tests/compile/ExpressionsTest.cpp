#include <array>
#include <functional>

#include <gtest/gtest.h>

#include "base/Utf.h"
#include "compile/Expressions.h"
#include "story/ExpressionEvaluator.h"

namespace Plotvane {
namespace {

using namespace std::string_literals;

/// `a && b` or `a || b`
struct LogicalOperator {
  std::string text;
  std::function<bool(bool, bool)> apply;
};

const std::array<LogicalOperator, 2> Operators{
    {{"&&", std::logical_and<bool>()}, {"||", std::logical_or<bool>()}}};

TEST(ExpressionsTest, ParenthesizedConditionsFollowBooleanLogic) {
  // Each is true for 1, and false for 0 and -1.
  const std::array comparisons{"A==1"s, "A!=0 && A!=-1"s, "A>0"s, "A"s, "(A+1)*2==4"s};
  const std::array values{-1, 0, 1};
  ExpressionEvaluator evaluator;
  const auto isTrue = [&](const std::string& condition) {
    return evaluator.Compare(Compile::ParenthesizeComparisons(condition));
  };
  for (const std::string& comparison : comparisons) {
    const auto compare = [&](const std::string& name) {
      std::string text = comparison;
      ReplaceAll(text, "A", name);
      return text;
    };
    const std::string a = compare("a"), b = "b==1", c = compare("c");
    for (int i = 0; i < 27; ++i) {
      const std::array current{values[i % 3], values[i / 3 % 3], values[i / 9]};
      evaluator.variables = {{"a", std::to_string(current[0])},
                             {"b", std::to_string(current[1])},
                             {"c", std::to_string(current[2])}};
      const bool isA = current[0] == 1, isB = current[1] == 1, isC = current[2] == 1;
      for (const LogicalOperator& first : Operators) {
        for (const LogicalOperator& second : Operators) {
          const std::string ab = a + first.text + b, bc = b + second.text + c;
          SCOPED_TRACE(ab + second.text + c + " for " + std::to_string(i));
          EXPECT_EQ(isTrue("(" + ab + ")" + second.text + c), second.apply(first.apply(isA, isB), isC));
          EXPECT_EQ(isTrue(a + first.text + "(" + bc + ")"), first.apply(isA, second.apply(isB, isC)));
        }
      }
    }
  }
}

}  // namespace
}  // namespace Plotvane
