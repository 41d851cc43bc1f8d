#include <gtest/gtest.h>

#include "api/Prefetch.h"

namespace Plotvane {
namespace {

using Reply = Result<std::string>;

Task<Reply> Call(Scheduler& scheduler, Promise<Reply> reply, int& sent) {
  ++sent;
  co_return co_await reply.Wait(scheduler);
}
Task<> Keep(Task<Reply> call, std::optional<Reply>& result) {
  result = co_await std::move(call);
}

TEST(Prefetch, OneCallIsEnoughUnlessItWasAnotherOrFailedEarly) {
  constexpr int here = 1, elsewhere = 2;
  const Reply good = "early", bad = Fail("no server");
  struct {
    const char* what;
    int asked;
    Reply reply;
    bool isEarly;
    std::string outcome;
    int calls;
  } const cases[] = {{"answered before it is needed", here, good, true, "early", 1},
                     {"answered while somebody waits", here, good, false, "early", 1},
                     {"failed before it is needed", here, bad, true, "late", 2},
                     {"failed while somebody waits", here, bad, false, "no server", 1},
                     {"another one", elsewhere, good, false, "late", 2}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    Scheduler scheduler;
    Prefetch<std::string> ahead(scheduler);
    int calls = 0;
    Promise<Reply> early, late;
    late.Set("late");
    const auto step = [&] {
      for (int i = 0; i < 5; ++i) scheduler.Step(0);
    };
    ahead.Start(each.asked, Call(scheduler, early, calls));
    if (each.isEarly) early.Set(each.reply);
    step();
    std::optional<Reply> result;
    scheduler.Start(Keep(ahead.GetOrRequest(here, Call(scheduler, late, calls)), result));
    step();
    EXPECT_EQ(calls, each.isEarly ? each.calls : 1) << "one after the other";
    early.Set(each.reply);
    step();
    ASSERT_TRUE(result);
    EXPECT_EQ(*result ? **result : result->error().message, each.outcome);
    EXPECT_EQ(calls, each.calls);
  }
}

}  // namespace
}  // namespace Plotvane
