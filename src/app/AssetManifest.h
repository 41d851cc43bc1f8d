#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Plotvane {

/// The table of contents of a story package: an XML text that names the files of each episode and chapter.
struct AssetManifest {
  struct Asset {
    std::string path, hash;
  };
  struct Chapter {
    /// Files from which the chapter was made. They are not part of what is played.
    std::string path, canvas;
    std::vector<Asset> assets;
    /// Under which names the chapter's choices are reported.
    std::map<std::string, std::string> metrics;
  };
  struct Episode {
    std::vector<Asset> assets;
    std::vector<Chapter> chapters;
  };

  /// The file that holds the story's own record.
  std::string data;
  std::vector<Episode> episodes;

  /// None for what is no manifest; the log says why.
  static std::optional<AssetManifest> Parse(std::string_view text);

  /// Every file once, in the order of their first listing, with the hash of the last one.
  std::vector<Asset> Assets() const;
};

}  // namespace Plotvane
