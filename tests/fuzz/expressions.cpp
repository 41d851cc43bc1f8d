#include "base/Codecs.h"
#include "base/Log.h"
#include "story/ExpressionEvaluator.h"

using namespace Plotvane;

/// Each line is an assignment and a condition, as if a state held them all.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const Log::Sink usual = Log::SetSink([](Log::Level, std::string_view) {});
  ExpressionEvaluator evaluator;
  std::string_view rest = AsText({data, size});
  while (!rest.empty()) {
    const std::string_view line = rest.substr(0, rest.find('\n'));
    evaluator.Execute(line);
    evaluator.Compare(line);
    rest.remove_prefix(std::min(rest.size(), line.size() + 1));
  }
  return 0;
}
