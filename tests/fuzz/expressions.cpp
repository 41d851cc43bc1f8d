#include "base/Codecs.h"
#include "base/Log.h"
#include "story/ExpressionEvaluator.h"

using namespace Plotvane;

/// Evaluates each line as an assignment and as a condition. Variables keep their values from line to line.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // Don't log errors in expressions: that would slow down the test.
  static const Log::Sink previousSink = Log::SetSink([](Log::Level, std::string_view) {});
  ExpressionEvaluator evaluator;
  std::string_view remaining = AsText({data, size});
  while (!remaining.empty()) {
    const std::string_view line = remaining.substr(0, remaining.find('\n'));
    evaluator.Execute(line);
    evaluator.Compare(line);
    remaining.remove_prefix(std::min(remaining.size(), line.size() + 1));
  }
  return 0;
}
