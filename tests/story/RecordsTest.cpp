#include <gtest/gtest.h>

#include "story/Commands.h"
#include "story/SaveData.h"

namespace Plotvane {
namespace {

TEST(SaveData, CompareIgnoresCaseOfCommandIdAndNickname) {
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

TEST(ObjectTransition, ConvertsLegacyTypes) {
  using Commands::Scene2D::ObjectTransition;
  using Type = ObjectTransition::Type;
  for (auto [oldType, newType, isOutTransition] : {std::tuple{Type::FadeOut, Type::Fade, true},
                                                   {Type::FadeIn, Type::Fade, false},
                                                   {Type::Blur, Type::Blur, false}}) {
    ObjectTransition transition;
    transition.type = oldType;
    transition.LegacyFix();
    EXPECT_EQ(transition.type, newType);
    EXPECT_EQ(transition.outTransition, isOutTransition);
  }
}

TEST(Command, HasUniqueIdByDefault) {
  EXPECT_NE(Commands::Jump().id, Commands::Jump().id);
}

}  // namespace
}  // namespace Plotvane
