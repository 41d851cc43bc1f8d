#pragma once

#include <ostream>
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

/// story.txt with all that it names.
struct Sources {
  Story story;
  Script list;
  std::string package;
  Line player;
  bool isLandscape = false;
  std::vector<Episode> episodes;
};

/// From a folder with story.txt in it.
Sources ReadSources(const std::filesystem::path& folder, const RecordTypes& types, const Assets& assets,
                    const SceneNames& names);

// What a writer may want to mend, but needn't.

/// Chapters that nobody reads: they may be drafts.
void TellUnlisted(const Sources& sources, std::ostream& out);
/// A scene for the long side of the screen, of which the short one shows a part.
void TellHiddenSides(const Sources& sources, const Drama::Scene2DData& scene, std::ostream& out);
/// Names for readers of which the game offers only a part.
void TellLongNames(const Sources& sources, std::ostream& out);
/// What is remembered in vain: perhaps its name is spelt in two ways.
void TellUnasked(const Sources& sources, std::ostream& out);
/// That holds for the first of the places, and for how many more.
void TellFirst(const std::vector<std::string>& places, const std::string& what, std::ostream& out);
/// Where the first of the texts stands that still lack the language. Those of chapters come by their places.
void TellUntranslated(const Sources& sources, const std::string& language,
                      const std::vector<std::string>& inChapters, std::ostream& out);

}  // namespace Plotvane::Compile
