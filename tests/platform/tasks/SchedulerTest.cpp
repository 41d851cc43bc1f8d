#include <stdexcept>
#include <string>

#include <gmock/gmock.h>

#include "LogRecorder.h"
#include "RunFramesUntil.h"
#include "platform/tasks/Scheduler.h"
#include "platform/tasks/Workers.h"

namespace Plotvane {
namespace {

/// Adds its name to the log when it is destroyed, as "~name".
struct DestructionRecorder {
  std::string& log;
  std::string name;
  ~DestructionRecorder() { log += "~" + name; }
};

Task<int> DoubleInNextFrame(Scheduler& scheduler, int value) {
  co_await scheduler.NextFrame();
  co_return 2 * value;
}

/// Uses each kind of wait once. Adds "a0", "a1", "42", "a2" and "~a" to the log, if its name is "a".
Task<> LogSteps(Scheduler& scheduler, std::string& log, std::string name) {
  DestructionRecorder recorder{log, name};
  log += name + "0";
  co_await scheduler.Delay(0.25);
  log += name + "1";
  log += std::to_string(co_await DoubleInNextFrame(scheduler, 21));
  co_await scheduler.EndOfFrame();
  log += name + "2";
}

TEST(Scheduler, ResumesTasksInOrderOncePerFrame) {
  std::string log;
  Scheduler scheduler;
  auto a = scheduler.Start(LogSteps(scheduler, log, "a"));
  scheduler.Start(LogSteps(scheduler, log, "b"));
  EXPECT_EQ(log, "a0b0");
  scheduler.Step(0.125);
  EXPECT_EQ(log, "a0b0");
  scheduler.Step(0.125);
  EXPECT_EQ(log, "a0b0a1b1");
  scheduler.ResumeEndOfFrameTasks();
  scheduler.Step(0);
  EXPECT_EQ(log, "a0b0a1b14242");
  EXPECT_FALSE(a.IsDone());
  scheduler.ResumeEndOfFrameTasks();
  EXPECT_TRUE(a.IsDone());
  EXPECT_EQ(log, "a0b0a1b14242a2~ab2~b");
}

TEST(Scheduler, StopDestroysWaitingTaskImmediately) {
  std::string log;
  Scheduler scheduler;
  auto a = scheduler.Start(LogSteps(scheduler, log, "a"));
  auto b = scheduler.Start(LogSteps(scheduler, log, "b"));
  scheduler.Step(1);  // both wait in DoubleInNextFrame now
  log.clear();
  a.Stop();
  EXPECT_EQ(log, "~a");
  scheduler.Step(1);
  EXPECT_EQ(log, "~a42");
  EXPECT_TRUE(a.IsDone());
  EXPECT_FALSE(b.IsDone());
}

/// Stops a task in each of the next two frames, and counts the frames in which it was resumed itself.
Task<> StopRepeatedly(Scheduler& scheduler, Scheduler::Handle& stopped, int& resumedCount) {
  for (int i = 0; i < 2; ++i) {
    co_await scheduler.NextFrame();
    ++resumedCount;
    stopped.Stop();
  }
}

TEST(Scheduler, TasksCanStopOthersAndThemselves) {
  Scheduler scheduler;
  Scheduler::Handle self, victim;
  int selfCount = 0, stopperCount = 0, victimCount = 0;
  self = scheduler.Start(StopRepeatedly(scheduler, self, selfCount));
  scheduler.Start(StopRepeatedly(scheduler, victim, stopperCount));
  victim = scheduler.Start(StopRepeatedly(scheduler, victim, victimCount));
  for (int i = 0; i < 3; ++i) scheduler.Step(1);
  EXPECT_EQ(selfCount, 1);
  EXPECT_EQ(stopperCount, 2);
  EXPECT_EQ(victimCount, 0);
}

Task<> Receive(Scheduler& scheduler, Promise<std::string> promise, std::string& received) {
  received = co_await promise.Wait(scheduler);
}
Task<> Forward(Scheduler& scheduler, Promise<std::string> from, Promise<std::string> to) {
  to.Set(co_await from.Wait(scheduler));
}
Task<> FailInNextFrame(Scheduler& scheduler) {
  co_await scheduler.NextFrame();
  throw std::runtime_error("no story");
}

TEST(Scheduler, LogsUncaughtExceptionFromTask) {
  Scheduler scheduler;
  LogRecorder log;
  scheduler.Start(FailInNextFrame(scheduler));
  for (int i = 0; i < 2; ++i) scheduler.Step(0.01);
  EXPECT_THAT(log.messages, testing::ElementsAre("A task failed: no story"));
}

TEST(Workers, DeliverResultToWaitingTask) {
  Scheduler scheduler;
  Promise<std::string> promise;
  std::string received;
  scheduler.Start(Receive(scheduler, promise, received));
  Workers workers(scheduler, 2);
  const auto result = std::make_shared<std::string>();
  workers.Run([result] { *result = "done"; }, [result, promise] { promise.Set(*result); });
  EXPECT_TRUE(RunFramesUntil(scheduler, [&] { return promise.IsSet(); }));
  scheduler.Step(0.01);
  EXPECT_EQ(received, "done");
}

TEST(Workers, CallOnDoneIfJobThrowsException) {
  Scheduler scheduler;
  LogRecorder log;
  Workers workers(scheduler, 1);
  bool isDone = false;
  workers.Run([] { throw std::bad_alloc(); }, [&] { isDone = true; });
  EXPECT_TRUE(RunFramesUntil(scheduler, [&] { return isDone; }));
}

TEST(Scheduler, WaitForWorkTimesOutIfThereIsNoWork) {
  Scheduler scheduler;
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(20);
  EXPECT_FALSE(scheduler.WaitForWork(end));
  EXPECT_GE(std::chrono::steady_clock::now(), end);

  scheduler.Post([] {});
  EXPECT_FALSE(scheduler.WaitForWork(std::chrono::steady_clock::now()))
      << "the next frame is due, even if there is work";
}

TEST(Scheduler, WaitForWorkReturnsWhenATaskCanContinue) {
  Scheduler scheduler;
  Promise<std::string> first, second;
  std::string received;
  // The receiver is resumed before the task that it waits for, so it needs one more step.
  scheduler.Start(Receive(scheduler, second, received));
  scheduler.Start(Forward(scheduler, first, second));
  Workers workers(scheduler, 1);
  workers.Run([] { std::this_thread::sleep_for(std::chrono::milliseconds(5)); }, [&] { first.Set("here"); });
  const auto end = std::chrono::steady_clock::now() + std::chrono::hours(1);
  while (received.empty() && scheduler.WaitForWork(end)) scheduler.Step(0);
  EXPECT_EQ(received, "here");
}

}  // namespace
}  // namespace Plotvane
