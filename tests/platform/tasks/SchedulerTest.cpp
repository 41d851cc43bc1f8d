#include <stdexcept>
#include <string>

#include <gtest/gtest.h>

#include "RunFramesUntil.h"
#include "base/Log.h"
#include "platform/tasks/Scheduler.h"
#include "platform/tasks/Workers.h"

namespace Plotvane {
namespace {

struct Mark {
  std::string& log;
  std::string name;
  ~Mark() { log += "~" + name; }
};

Task<int> Twice(Scheduler& scheduler, int value) {
  co_await scheduler.NextFrame();
  co_return 2 * value;
}

Task<> Steps(Scheduler& scheduler, std::string& log, std::string name) {
  Mark mark{log, name};
  log += name + "0";
  co_await scheduler.Seconds(0.25);
  log += name + "1";
  log += std::to_string(co_await Twice(scheduler, 21));
  co_await scheduler.EndOfFrame();
  log += name + "2";
}

TEST(Scheduler, ResumesInOrderOncePerFrame) {
  std::string log;
  Scheduler scheduler;
  auto a = scheduler.Start(Steps(scheduler, log, "a"));
  scheduler.Start(Steps(scheduler, log, "b"));
  EXPECT_EQ(log, "a0b0");
  scheduler.Step(0.125);
  EXPECT_EQ(log, "a0b0");
  scheduler.Step(0.125);
  EXPECT_EQ(log, "a0b0a1b1");
  scheduler.EndFrame();
  scheduler.Step(0);
  EXPECT_EQ(log, "a0b0a1b14242");
  EXPECT_FALSE(a.IsDone());
  scheduler.EndFrame();
  EXPECT_TRUE(a.IsDone());
  EXPECT_EQ(log, "a0b0a1b14242a2~ab2~b");
}

TEST(Scheduler, AStoppedTaskIsGoneAtOnce) {
  std::string log;
  Scheduler scheduler;
  auto a = scheduler.Start(Steps(scheduler, log, "a"));
  auto b = scheduler.Start(Steps(scheduler, log, "b"));
  scheduler.Step(1);  // both wait inside Twice now
  log.clear();
  a.Stop();
  EXPECT_EQ(log, "~a");
  scheduler.Step(1);
  EXPECT_EQ(log, "~a42");
  EXPECT_TRUE(a.IsDone());
  EXPECT_FALSE(b.IsDone());
}

Task<> StopsOther(Scheduler& scheduler, Scheduler::Handle& other, int& steps) {
  for (int i = 0; i < 2; ++i) {
    co_await scheduler.NextFrame();
    ++steps;
    other.Stop();
  }
}

TEST(Scheduler, TasksMayStopOthersAndThemselves) {
  Scheduler scheduler;
  Scheduler::Handle self, second;
  int steps = 0, otherSteps = 0;
  self = scheduler.Start(StopsOther(scheduler, self, steps));
  scheduler.Start(StopsOther(scheduler, second, steps));
  second = scheduler.Start(StopsOther(scheduler, second, otherSteps));
  for (int i = 0; i < 3; ++i) scheduler.Step(1);
  EXPECT_EQ(steps, 1 + 2);
  EXPECT_EQ(otherSteps, 0);
}

Task<> Receives(Scheduler& scheduler, Promise<std::string> answer, std::string& out) {
  out = co_await answer.Wait(scheduler);
}
Task<> Passes(Scheduler& scheduler, Promise<std::string> from, Promise<std::string> to) {
  to.Set(co_await from.Wait(scheduler));
}
Task<> Fails(Scheduler& scheduler) {
  co_await scheduler.NextFrame();
  throw std::runtime_error("no story");
}

TEST(Scheduler, AnswersWorkersAndFailures) {
  Scheduler scheduler;
  Promise<std::string> answer;
  std::string out, logged;
  auto before = Log::SetSink([&](Log::Level, std::string_view text) { logged = text; });
  scheduler.Start(Receives(scheduler, answer, out));
  scheduler.Start(Fails(scheduler));
  {
    Workers workers(scheduler, 2);
    auto text = std::make_shared<std::string>();
    workers.Run([text] { *text = "done"; }, [text, answer] { answer.Set(*text); });
    EXPECT_TRUE(RunFramesUntil(scheduler, [&] { return answer.IsSet(); }));
  }
  scheduler.Step(0.01);
  scheduler.Step(0.01);
  EXPECT_EQ(out, "done");
  EXPECT_EQ(logged, "A task failed: no story");
  {
    Workers workers(scheduler, 1);
    bool isOver = false;
    workers.Run([] { throw std::bad_alloc(); }, [&] { isOver = true; });
    EXPECT_TRUE(RunFramesUntil(scheduler, [&] { return isOver; })) << "the one who waits hears of it";
  }
  Log::SetSink(before);
}

TEST(Scheduler, WorkIsAwaitedBetweenFrames) {
  Scheduler scheduler;
  const auto now = [] { return std::chrono::steady_clock::now(); };
  const auto soon = now() + std::chrono::milliseconds(20);
  EXPECT_FALSE(scheduler.AwaitWork(soon));
  EXPECT_GE(now(), soon);

  const auto late = now() + std::chrono::hours(1);
  Promise<std::string> first, second;
  std::string out;
  scheduler.Start(Receives(scheduler, second, out));
  scheduler.Start(Passes(scheduler, first, second));
  Workers workers(scheduler, 1);
  workers.Run([] { std::this_thread::sleep_for(std::chrono::milliseconds(5)); }, [&] { first.Set("here"); });
  while (out.empty() && scheduler.AwaitWork(late)) scheduler.Step(0);
  EXPECT_EQ(out, "here") << "also what a later task has found out for an earlier one";

  scheduler.Post([] {});
  EXPECT_FALSE(scheduler.AwaitWork(now())) << "the next frame is due, however much there is to do";
}

}  // namespace
}  // namespace Plotvane
