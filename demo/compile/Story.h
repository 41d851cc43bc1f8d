#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "Assets.h"
#include "KnownVariables.h"
#include "SceneNames.h"
#include "Script.h"
#include "platform/text/Font.h"

namespace Plotvane::Compile {

/// The price of an option that costs rubies, and the line that sets it.
struct PremiumOption {
  int rubies = 0;
  std::filesystem::path file;
  int line = 0;
};
/// Premium options by the names under which players buy them.
using PremiumOptions = std::map<std::string, PremiumOption>;

/// Throws if an option with the same name has another price: a player who has bought an option in one chapter
/// owns it in all.
void AddPremiumOption(PremiumOptions& options, const std::string& name, const PremiumOption& option);

/// What all chapters of a story share.
struct Story {
  const RecordTypes& types;
  const Assets& assets;
  const SceneNames& sceneNames;
  Script stages;
  /// Lines with the names that players see, by the ids of the speakers.
  std::map<std::string, Line, std::less<>> speakers;
  /// The variables that can be set when a chapter begins or in the chapter itself, by the names of the
  /// chapters.
  std::map<std::string, KnownVariables, std::less<>> chapterVariables;
  /// The variables that are set anywhere in the story.
  KnownVariables variables;
  /// The variables that conditions or texts have read so far. Used to warn of the others.
  mutable std::set<std::string, std::less<>> usedVariables;
  /// The languages in which the story has any text.
  std::set<std::string, std::less<>> translationLanguages;
  /// Size of the scene.
  float width = 720, height = 1280;
  /// Whether the story is played on a screen that is wider than high.
  bool isLandscape = false;
  /// The font with which the application shows the story.
  std::shared_ptr<const Font> font;

  // Both throw if something is wrong. `known` are the variables that the chapter can read.
  void CheckCommand(const Command& command, const KnownVariables& known) const;
  void CheckText(std::string_view text, const KnownVariables& known) const;

 private:
  void CheckExpressions(const Command& command, const KnownVariables& known) const;
  void CheckVariable(const std::string& name, const KnownVariables& known,
                     const std::string& hint = "") const;
  void CheckTag(std::string_view text, const KnownVariables& known) const;
};

}  // namespace Plotvane::Compile
