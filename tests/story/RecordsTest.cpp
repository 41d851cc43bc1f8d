#include <gtest/gtest.h>

#include "story/Commands.h"
#include "story/SaveData.h"

namespace Plotvane {
namespace {

TEST(Records, SavesCompareByPlaceAndName) {
  const SaveData save{.nickName = "Анна",
                      .episodeId = "e",
                      .chapterId = "c",
                      .commandId = "AB-1",
                      .variables = {},
                      .variablesInit = {}};
  SaveData other = save;
  other.variables = {{"x", "1"}};
  other.commandId = "ab-1";
  other.nickName = "АННА";
  EXPECT_TRUE(save.Compare(other));
  other.commandId = std::nullopt;
  EXPECT_FALSE(save.Compare(other));
  EXPECT_FALSE(SaveData{}.Compare(SaveData{.nickName = "",
                                           .episodeId = {},
                                           .chapterId = {},
                                           .commandId = {},
                                           .variables = {},
                                           .variablesInit = {}}));
}

TEST(Records, OldTransitionsAreBroughtUpToDate) {
  using Commands::Scene2D::ObjectTransition;
  using Type = ObjectTransition::Type;
  for (auto [before, after, leaves] : {std::tuple{Type::FadeOut, Type::Fade, true},
                                       {Type::FadeIn, Type::Fade, false},
                                       {Type::Blur, Type::Blur, false}}) {
    ObjectTransition transition;
    transition.type = before;
    transition.LegacyFix();
    EXPECT_EQ(transition.type, after);
    EXPECT_EQ(transition.outTransition, leaves);
  }
}

TEST(Records, FreshIdsDiffer) {
  EXPECT_NE(Commands::Jump().id, Commands::Jump().id);
}

}  // namespace
}  // namespace Plotvane
