#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "Assets.h"
#include "Memory.h"
#include "SceneNames.h"
#include "Script.h"
#include "platform/text/Font.h"

namespace Plotvane::Compile {

/// An option for rubies.
struct Offer {
  int rubies = 0;
  std::filesystem::path file;
  int line = 0;
};
/// Whoever has bought it in one chapter owns it in all: it has one price.
void Note(std::map<std::string, Offer>& offers, const std::string& name, const Offer& offer);

/// What all chapters of a story share.
struct Story {
  const RecordTypes& types;
  const Assets& assets;
  const SceneNames& names;
  Script stages;
  std::map<std::string, Line, std::less<>> speakers;
  /// What each chapter may know, by its name, and what any of them does.
  std::map<std::string, Memory, std::less<>> memories;
  Memory memory;
  /// Those on which anything hangs: a text, or where the story goes on.
  mutable std::set<std::string, std::less<>> asked;
  /// The languages into which any of it is translated.
  std::set<std::string, std::less<>> languages;
  /// Of the scene.
  float width = 720, height = 1280;
  /// That of the player.
  std::shared_ptr<const Font> font;

  /// The player passes over what it can't read and names that nobody knows; here they are mistakes.
  void Check(const Command& command, const Memory& known) const;
  /// The reader would see what is no tag of the player, and variables that nobody sets are empty.
  void CheckText(std::string_view text, const Memory& known) const;

 private:
  void CheckName(const std::string& name, const Memory& known) const;
};

}  // namespace Plotvane::Compile
