#include <future>

#include <gtest/gtest.h>

#include "FramesUntil.h"
#include "TemporaryFolder.h"
#include "app/Payments.h"

namespace Plotvane {
namespace {

using Currency = Payments::Currency;

/// What becomes of a call.
enum class Fate { Done, AnswerLost, NeverArrived, Refused };

/// The server's side.
struct Bank {
  int tickets = 3, points = 100;
  bool isAway = false;
  int calls = 0;
};

/// One run of the program.
struct Session : Payments::Account {
  Session(Bank& bank, const std::filesystem::path& folder, std::chrono::hours later = {})
      : bank(bank), known(bank), files(folder) {
    clock.skipped = later;
  }

  int Balance(Currency currency) const override {
    return currency == Currency::Ticket ? known.tickets : known.points;
  }
  int CountOf(const std::string&) const override { return 0; }
  Task<Result<>> Ask() override {
    if (bank.isAway) co_return Fail("the server is away");
    known = bank;
    co_return Result<>();
  }

  Task<Result<>> Send(Fate fate, int ticketsMore, int pointsMore) {
    ++bank.calls;
    if (fate == Fate::Done || fate == Fate::AnswerLost) {
      bank.tickets += ticketsMore;
      bank.points += pointsMore;
    }
    if (fate == Fate::Refused) co_return Fail("refused");
    if (fate != Fate::Done) co_return tl::unexpected<Failure>({.message = "lost", .mayHaveHappened = true});
    known = bank;
    co_return Result<>();
  }

  template <class T>
  static Task<> Keep(Task<T> flow, std::optional<T>& result) {
    result = co_await std::move(flow);
  }
  template <class T>
  T Wait(Task<T> flow) {
    std::optional<T> result;
    scheduler.Start(Keep(std::move(flow), result));
    EXPECT_TRUE(FramesUntil(scheduler, [&] { return result.has_value(); }));
    return *result;
  }
  Result<> PayStep(Fate fate) {
    return Wait(payments.Pay({.name = "next", .currency = Currency::Ticket, .cost = 1, .isForStep = true},
                             Send(fate, -1, 0)));
  }

  Bank& bank;
  Bank known;
  Scheduler scheduler;
  const RecordTypes types;
  const LocalFileStore files;
  struct : Clock {
    Time Now() const override { return Clock::Now() + skipped; }
    std::chrono::hours skipped{0};
  } clock;
  Payments payments{{scheduler, files, types, clock}, *this};
};

struct PaymentsTest : testing::Test {
  const TemporaryFolder folder;
  Bank bank;
};

TEST_F(PaymentsTest, AStepIsPaidOnce) {
  Session run(bank, folder.path);
  bank.isAway = true;
  const Result<> lost = run.PayStep(Fate::AnswerLost);
  ASSERT_FALSE(lost);
  EXPECT_TRUE(lost.error().mayHaveHappened);
  bank.isAway = false;
  EXPECT_TRUE(run.PayStep(Fate::Done));
  EXPECT_TRUE(run.PayStep(Fate::Done));
  EXPECT_EQ(bank.calls, 1);
  run.payments.FinishStep("next");

  EXPECT_FALSE(run.PayStep(Fate::NeverArrived));
  EXPECT_FALSE(run.PayStep(Fate::Refused));
  EXPECT_TRUE(run.PayStep(Fate::Done));
  EXPECT_EQ(bank.tickets, 1);
}

TEST_F(PaymentsTest, WhatTheLastRunHasPaidIsKnownOrGivenInDoubt) {
  struct Case {
    const char* what;
    Fate fate;
    int ticketsSince;
    std::chrono::hours later;
    bool isDamaged;
    bool hasStep;
  };
  using std::chrono::hours;
  for (const Case& now :
       {Case{"paid", Fate::AnswerLost, 0, hours(0), false, true},
        Case{"not paid", Fate::NeverArrived, 0, hours(0), false, false},
        Case{"paid, and tickets were bought elsewhere", Fate::AnswerLost, 3, hours(0), false, true},
        Case{"paid, and one ticket came back", Fate::AnswerLost, 1, hours(5), false, true},
        Case{"paid, and the file is damaged", Fate::AnswerLost, 0, hours(0), true, true},
        Case{"not paid, and the file is damaged", Fate::NeverArrived, 0, hours(0), true, false}}) {
    SCOPED_TRACE(now.what);
    const TemporaryFolder device;
    Bank server;
    {
      // Something was paid before: the older version of the file knows nothing of this payment.
      Session first(server, device.path);
      first.PayStep(Fate::Done);
      first.payments.FinishStep("next");
      first.scheduler.Step(0);
      server.isAway = true;
      first.PayStep(now.fate);
    }
    server.isAway = false;
    server.tickets += now.ticketsSince;
    const auto file = device.path / "usrdata" / "payments.dat";
    if (now.isDamaged) std::filesystem::resize_file(file, std::filesystem::file_size(file) - 1);

    Session next(server, device.path, now.later);
    next.payments.SettleAtLogin(0);
    EXPECT_EQ(next.payments.IsStepPaid("next"), now.hasStep);
  }
}

TEST_F(PaymentsTest, AFilmsRewardIsAskedForAgainOnlyWhenItDidNotCome) {
  Session run(bank, folder.path);
  std::vector<Fate> fates;
  const Payments::Call reward = [&] {
    const Fate fate = fates.front();
    fates.erase(fates.begin());
    return run.Send(fate, 0, 30);
  };
  const auto earn = [&](std::vector<Fate> next) {
    fates = std::move(next);
    return run.Wait(run.payments.Earn(reward, 3));
  };
  EXPECT_EQ(earn({Fate::Done}), 30);
  EXPECT_EQ(earn({Fate::AnswerLost}), 30);
  EXPECT_EQ(earn({Fate::NeverArrived, Fate::AnswerLost}), 30);
  EXPECT_FALSE(earn({Fate::Refused}));
  EXPECT_FALSE(earn({Fate::NeverArrived, Fate::NeverArrived, Fate::NeverArrived}));
  EXPECT_EQ(bank.points, 190);
  bank.isAway = true;
  EXPECT_TRUE(earn({Fate::AnswerLost}).error().mayHaveHappened);
}

TEST_F(PaymentsTest, OnlyThePaymentWaitsForTheDisk) {
  Session run(bank, folder.path);
  std::promise<void> disk;
  run.files.RunSoon([&] { disk.get_future().wait_for(std::chrono::seconds(20)); });
  std::optional<Result<>> paid;
  const auto begin = std::chrono::steady_clock::now();
  run.scheduler.Start(Session::Keep(
      run.payments.Pay({.name = "next", .currency = Currency::Ticket, .cost = 1, .isForStep = true},
                       run.Send(Fate::Done, -1, 0)),
      paid));
  for (int frame = 0; frame < 10; ++frame) run.scheduler.Step(0.1);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(10)) << "a frame has waited";
  EXPECT_EQ(bank.calls, 0) << "sent before the device knows of it";
  disk.set_value();
  EXPECT_TRUE(FramesUntil(run.scheduler, [&] { return paid.has_value(); }));
  EXPECT_EQ(bank.calls, 1);
}

}  // namespace
}  // namespace Plotvane
