#pragma once

#include <atomic>

#include <gtest/gtest.h>

#include "TestServer.h"
#include "platform/net/HttpClient.h"
#include "platform/tasks/Workers.h"
#include "resources/ResourceProvider.h"

namespace Plotvane {

/// Tests of providers that fetch from a server.
struct FetchingTest : testing::Test {
  TestServer<> server;
  std::atomic<int> asked = 0;
  Scheduler scheduler;
  Workers workers{scheduler};
  HttpClient client{scheduler};

  std::string Load(ResourceProvider& provider, const std::string& path) {
    std::optional<std::string> text;
    provider.LoadText(path,
                      [&](const std::optional<std::string>& loaded) { text = loaded.value_or("none"); });
    EXPECT_TRUE(FramesUntil(scheduler, [&] { return text.has_value(); }));
    return text.value_or("no answer");
  }

  /// Starts one load more than may be in flight and sees it wait for the end of another.
  void ExpectAtOnce(int most, const std::function<void(const ResourceProvider::BytesCallback&)>& load) {
    Gate gate;
    server.routes.set_pre_routing_handler([&](const httplib::Request&, httplib::Response&) {
      gate.Pass();
      return httplib::Server::HandlerResponse::Unhandled;
    });
    int loaded = 0;
    for (int i = 0; i <= most; ++i)
      load([&](const std::optional<Bytes>& data) { loaded += data.has_value(); });
    EXPECT_TRUE(FramesUntil(scheduler, [&] { return gate.Waiting() == most; }));
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    scheduler.Step(0.03);
    EXPECT_EQ(gate.Waiting(), most);
    gate.Open(1);
    EXPECT_TRUE(FramesUntil(scheduler, [&] { return loaded == 1 && gate.Waiting() == most; }));
    gate.Open(most);
    EXPECT_TRUE(FramesUntil(scheduler, [&] { return loaded == most + 1; }));
  }
};

}  // namespace Plotvane
