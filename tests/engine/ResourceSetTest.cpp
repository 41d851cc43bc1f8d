#include <map>
#include <set>
#include <stdexcept>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/ResourceSet.h"

namespace Plotvane {
namespace {

using testing::ElementsAre;

/// Files of which a test says when they are there.
struct Shelf {
  std::map<std::string, std::function<void()>> waiting;
  std::vector<std::string> log;
  /// The next state needs more of these.
  std::set<std::string> changed;
  bool atOnce = true;

  void Deliver(const std::string& path) { waiting.extract(path).mapped()(); }
};

struct TextLoader : LoadableResource<std::string> {
  explicit TextLoader(Shelf& shelf) : shelf(shelf) {}

  void Load(const KeyParts& keyParts, std::function<void()> onLoaded) override {
    path = keyParts[0];
    shelf.log.push_back("load " + path);
    if (path == "bad") throw std::runtime_error("bad");
    value = std::make_shared<std::string>("text of " + path);
    shelf.atOnce ? onLoaded() : void(shelf.waiting[path] = std::move(onLoaded));
  }
  bool HasAll() const override { return !shelf.changed.contains(path); }
  void Release() override {
    shelf.log.push_back("release " + path);
    LoadableResource::Release();
  }

  Shelf& shelf;
  std::string path;
};

struct NumberLoader : LoadableResource<int> {
  void Load(const KeyParts&, std::function<void()> onLoaded) override {
    value = std::make_shared<int>(5);
    onLoaded();
  }
};

struct ResourceSetTest : testing::Test {
  std::unique_ptr<ResourceSet> Next(const std::vector<std::string>& paths, ResourceSet* previous = nullptr,
                                    bool keepCached = true) {
    auto set = std::make_unique<ResourceSet>();
    for (const std::string& path : paths) set->Request<TextLoader>({path}, shelf);
    set->TakeOver(previous, keepCached);
    set->Load([this] { ++loaded; });
    if (previous) previous->Release();
    return set;
  }

  Shelf shelf;
  int loaded = 0;
};

TEST_F(ResourceSetTest, LoadsAnewWhatTheSetBeforeStillLoads) {
  shelf.atOnce = false;
  const auto first = Next({"a"});
  const auto second = Next({"a"}, first.get());
  EXPECT_THAT(shelf.log, ElementsAre("load a", "load a", "release a"));
  shelf.Deliver("a");
  EXPECT_EQ(loaded, 1);
  EXPECT_EQ(*second->Get<std::string>({"a"}), "text of a");
}

TEST_F(ResourceSetTest, WaitsForMoreOfWhatItTakesOver) {
  const auto first = Next({"a", "b", "c"});
  first->SetCapacity<TextLoader>(2);
  first->Get<std::string>({"a"});
  first->Get<std::string>({"c"});
  shelf.log.clear();
  shelf.atOnce = false;
  shelf.changed = {"a", "b", "c"};
  const auto second = Next({"a", "b"}, first.get());
  EXPECT_THAT(shelf.log, ElementsAre("load a", "load b")) << "nobody asked for more of c";
  shelf.Deliver("a");
  EXPECT_EQ(loaded, 1);
  shelf.Deliver("b");
  EXPECT_EQ(loaded, 2);
}

TEST_F(ResourceSetTest, HandsOutNothingBeforeAllHasLoaded) {
  shelf.atOnce = false;
  auto set = Next({"a", "b", "a", "bad"});
  set->Request<TextLoader>({"late"}, shelf);
  shelf.Deliver("b");
  EXPECT_EQ(loaded, 0);
  EXPECT_FALSE(set->Get<std::string>({"b"}));
  shelf.Deliver("a");
  EXPECT_EQ(loaded, 1);
  EXPECT_EQ(*set->Get<std::string>({"b"}), "text of b");
  EXPECT_FALSE(set->Get<std::string>({"bad"}));
  EXPECT_FALSE(set->Get<std::string>({"late"}));
  EXPECT_FALSE(set->Get<std::string>({}));
  EXPECT_THAT(shelf.log, ElementsAre("load a", "load b", "load bad"));

  // One that is dropped while it loads doesn't mind a late answer.
  Next({"c"}).reset();
  shelf.Deliver("c");
  EXPECT_EQ(loaded, 1);
  set = Next({});
  EXPECT_EQ(loaded, 2) << "an empty set is loaded at once";
}

TEST_F(ResourceSetTest, TheFirstRequestForAKeyWins) {
  ResourceSet set;
  set.Request<NumberLoader>({"a", "b"});
  set.Request<TextLoader>({"a@b"}, shelf);
  set.Load([] {});
  EXPECT_EQ(*set.Get<int>({"a", "b"}), 5);
  EXPECT_FALSE(set.Get<std::string>({"a@b"})) << "another type";
}

TEST_F(ResourceSetTest, WhatTheNextStateNeedsMovesOver) {
  auto first = Next({"shared", "old"});
  const std::shared_ptr<std::string> held = first->Get<std::string>({"old"});
  auto second = Next({"shared", "new"}, first.get());
  auto third = Next({"shared"}, second.get());
  EXPECT_TRUE(third->Get<std::string>({"shared"}));
  EXPECT_EQ(loaded, 3);
  EXPECT_THAT(shelf.log, ElementsAre("load old", "load shared", "load new", "release old", "release new"));
  EXPECT_EQ(*held, "text of old") << "still in use elsewhere";
}

TEST_F(ResourceSetTest, CachesKeepTheLastUsed) {
  const auto survivors = [&](int capacity, bool keepCached, const std::vector<std::string>& used) {
    auto first = Next({"a", "b", "c"});
    first->SetCapacity<TextLoader>(capacity);
    for (const std::string& path : used) first->Get<std::string>({path});
    auto second = Next({"b"}, first.get(), keepCached);
    std::string found;
    for (const char* path : {"a", "b", "c"}) found += second->Get<std::string>({path}) ? path : "";
    return found;
  };
  EXPECT_EQ(survivors(2, true, {"a", "b", "c"}), "bc");
  EXPECT_EQ(survivors(2, true, {"a", "b", "c", "a"}), "abc") << "b was asked for again";
  EXPECT_EQ(survivors(1, true, {"a", "c"}), "bc");
  EXPECT_EQ(survivors(0, true, {"a", "c"}), "abc") << "no limit";
  EXPECT_EQ(survivors(0, false, {"a", "c"}), "b");
}

}  // namespace
}  // namespace Plotvane
