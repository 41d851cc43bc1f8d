#pragma once

#include <string>
#include <vector>

#include "Story.h"
#include "story/Scene2DData.h"

namespace Plotvane::Compile {

struct Episode {
  std::string id;
  Line title;
  std::string thumbnail;
  std::vector<Script> chapters;
};

/// story.txt and the files that it names.
struct Sources {
  Story story;
  Script list;
  /// Name of the folder in which devices store the story.
  std::string package;
  /// Nickname of players who don't enter one.
  Line defaultPlayerName;
  std::vector<Episode> episodes;
};

/// Reads the folder that contains story.txt.
Sources ReadSources(const std::filesystem::path& folder, const RecordTypes& types, const Assets& assets,
                    const SceneNames& sceneNames);

// These warn about possible mistakes in a story that can be played nevertheless.

void WarnAboutUnlistedChapters(const Sources& sources, Warnings& warnings);
/// Players with upright screens see only a part of a scene that is wider than high.
void WarnAboutMissingLandscape(const Sources& sources, const Drama::Scene2DData& scene, Warnings& warnings);
void WarnAboutLongPlayerName(const Sources& sources, Warnings& warnings);
/// A variable that is set but never used may be misspelled somewhere. Must be called after all chapters were
/// written.
void WarnAboutUnusedVariables(const Sources& sources, Warnings& warnings);
/// `chapterLocations` are the untranslated lines of chapters. Does nothing for a language in which the story
/// has no text at all.
void WarnAboutMissingTranslations(const Sources& sources, const std::string& language,
                                  const std::vector<std::string>& chapterLocations, Warnings& warnings);

}  // namespace Plotvane::Compile
