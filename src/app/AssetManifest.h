#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Plotvane {

/// The manifest of a story package: an XML document that lists the files of each episode and chapter.
struct AssetManifest {
  struct Asset {
    std::string path, hash;
  };
  struct Chapter {
    /// Paths of the chapter's source files, which aren't needed to play it.
    std::string path, canvas;
    std::vector<Asset> assets;
    /// Names under which analytics reports the chapter's options. The keys are the IDs of the options.
    std::map<std::string, std::string> metrics;
  };
  struct Episode {
    std::vector<Asset> assets;
    std::vector<Chapter> chapters;
  };

  /// Path of the file that lists the story's episodes and chapters, a `Drama::DramaData`.
  std::string tableOfContentsPath;
  std::vector<Episode> episodes;

  /// Returns nothing and logs an error if the text isn't a manifest.
  static std::optional<AssetManifest> Parse(std::string_view text);

  /// Returns all files except source files, in the order in which they first appear. If a file is listed
  /// several times with different hashes, the last one counts.
  std::vector<Asset> Assets() const;
};

}  // namespace Plotvane
