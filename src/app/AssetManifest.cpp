#include "app/AssetManifest.h"

#include <unordered_map>
#include <unordered_set>

#include <pugixml.hpp>

#include "base/Log.h"

namespace Plotvane {
namespace {

std::vector<AssetManifest::Asset> ReadAssets(const pugi::xml_node& parent) {
  std::vector<AssetManifest::Asset> assets;
  for (const auto& asset : parent.child("assets").children("asset"))
    assets.push_back({asset.attribute("path").value(), asset.attribute("hash").value()});
  return assets;
}

AssetManifest::Chapter ReadChapter(const pugi::xml_node& node) {
  AssetManifest::Chapter chapter{.path = node.attribute("path").value(),
                                 .canvas = node.attribute("canvas").value(),
                                 .assets = ReadAssets(node)};
  for (const auto& metric : node.child("metrics").children("m"))
    chapter.metrics[metric.attribute("k").value()] = metric.attribute("v").value();
  return chapter;
}

/// Returns the assets of all episodes and chapters. A file occurs several times if several of them list it.
std::vector<AssetManifest::Asset> ListAllAssets(const std::vector<AssetManifest::Episode>& episodes) {
  std::vector<AssetManifest::Asset> assets;
  for (const AssetManifest::Episode& episode : episodes) {
    assets.insert(assets.end(), episode.assets.begin(), episode.assets.end());
    for (const AssetManifest::Chapter& chapter : episode.chapters)
      assets.insert(assets.end(), chapter.assets.begin(), chapter.assets.end());
  }
  return assets;
}

/// Returns the paths of the chapters' source files.
std::unordered_set<std::string> ListSourceFiles(const std::vector<AssetManifest::Episode>& episodes) {
  std::unordered_set<std::string> paths;
  for (const AssetManifest::Episode& episode : episodes) {
    for (const AssetManifest::Chapter& chapter : episode.chapters)
      paths.insert({chapter.path, chapter.canvas});
  }
  return paths;
}

}  // namespace

// Reads the manifest of a story package, an XML document that lists the files of each episode and chapter.
std::optional<AssetManifest> AssetManifest::Parse(std::string_view text) {
  if (text.empty()) return std::nullopt;
  pugi::xml_document document;
  const pugi::xml_parse_result result = document.load_buffer(text.data(), text.size());
  const pugi::xml_node root = document.child("manifest");
  if (!result || !root) {
    const std::string reason = result ? "it has no <manifest> element" : result.description();
    Log::Error("The story's manifest can't be read: " + reason);
    return std::nullopt;
  }

  AssetManifest manifest{.tableOfContentsPath = root.attribute("data").value()};
  for (const auto& episodeNode : root.child("episodes").children("episode")) {
    Episode& episode = manifest.episodes.emplace_back();
    episode.assets = ReadAssets(episodeNode);
    for (const auto& chapterNode : episodeNode.child("chapters").children("chapter"))
      episode.chapters.push_back(ReadChapter(chapterNode));
  }
  return manifest;
}

// Returns the files that are needed to play the story, without duplicates.
std::vector<AssetManifest::Asset> AssetManifest::Assets() const {
  // The game doesn't need the sources of the chapters, only the files compiled from them.
  const std::unordered_set<std::string> sourceFiles = ListSourceFiles(episodes);
  std::vector<Asset> neededFiles;
  std::unordered_map<std::string, std::size_t> indexByPath;
  for (const Asset& asset : ListAllAssets(episodes)) {
    const bool isNeeded = !asset.path.empty() && !sourceFiles.contains(asset.path);
    if (!isNeeded) continue;
    const auto [entry, isNew] = indexByPath.try_emplace(asset.path, neededFiles.size());
    if (isNew) neededFiles.push_back(asset);
    // If a file is listed with different hashes, the last one counts.
    neededFiles[entry->second].hash = asset.hash;
  }
  return neededFiles;
}

}  // namespace Plotvane
