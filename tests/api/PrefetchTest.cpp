#include <gtest/gtest.h>

#include "api/Prefetch.h"

namespace Plotvane {
namespace {

using Response = Result<std::string>;

constexpr int Subject = 1, OtherSubject = 2;

struct PrefetchTest : testing::Test {
  Scheduler scheduler;
  Prefetch<std::string> prefetch{scheduler};
  Promise<Response> prefetchResponse;
  /// Result of `GetResponseOrSend`: the text of the response, or the error message.
  std::optional<std::string> result;
  int sentRequests = 0;

  Task<Response> Request(Promise<Response> response) {
    ++sentRequests;
    co_return co_await response.Wait(scheduler);
  }
  void StartPrefetch(int subject) {
    prefetch.Start(subject, Request(prefetchResponse));
    RunFrames();
  }
  /// Calls `GetResponseOrSend` with a request that succeeds with "new".
  void GetResponseOrSend(int subject) {
    Promise<Response> response;
    response.Set("new");
    scheduler.Start(StoreResult(prefetch.GetResponseOrSend(subject, Request(response))));
    RunFrames();
  }
  void Receive(const Response& response) {
    prefetchResponse.Set(response);
    RunFrames();
  }

 private:
  Task<> StoreResult(Task<Response> request) {
    const Response response = co_await std::move(request);
    result = response ? *response : response.error().message;
  }
  void RunFrames() {
    for (int i = 0; i < 5; ++i) scheduler.Step(0);
  }
};

TEST_F(PrefetchTest, ReturnsPrefetchedResponse) {
  StartPrefetch(Subject);
  Receive("prefetched");
  GetResponseOrSend(Subject);
  EXPECT_EQ(result, "prefetched");
  EXPECT_EQ(sentRequests, 1);
}

TEST_F(PrefetchTest, WaitsForPendingPrefetch) {
  StartPrefetch(Subject);
  GetResponseOrSend(Subject);
  EXPECT_FALSE(result);
  Receive("prefetched");
  EXPECT_EQ(result, "prefetched");
  EXPECT_EQ(sentRequests, 1);
}

TEST_F(PrefetchTest, RetriesIfPrefetchHasFailed) {
  StartPrefetch(Subject);
  Receive(Fail("no server"));
  GetResponseOrSend(Subject);
  EXPECT_EQ(result, "new");
  EXPECT_EQ(sentRequests, 2);
}

TEST_F(PrefetchTest, RequestFailsIfPendingPrefetchFails) {
  StartPrefetch(Subject);
  GetResponseOrSend(Subject);
  Receive(Fail("no server"));
  EXPECT_EQ(result, "no server");
  EXPECT_EQ(sentRequests, 1);
}

TEST_F(PrefetchTest, RequestForOtherSeasonWaitsForPendingPrefetch) {
  StartPrefetch(Subject);
  GetResponseOrSend(OtherSubject);
  EXPECT_EQ(sentRequests, 1) << "must wait for the prefetch";
  Receive("prefetched");
  EXPECT_EQ(result, "new");
  EXPECT_EQ(sentRequests, 2);
}

}  // namespace
}  // namespace Plotvane
