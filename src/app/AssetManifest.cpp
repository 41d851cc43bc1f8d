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

}  // namespace

// Reads the manifest of a story package, an XML document. Returns nothing and logs an error if that fails.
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

  AssetManifest manifest{.data = root.attribute("data").value()};
  for (const auto& episodeNode : root.child("episodes").children("episode")) {
    Episode& episode = manifest.episodes.emplace_back();
    episode.assets = ReadAssets(episodeNode);
    for (const auto& chapterNode : episodeNode.child("chapters").children("chapter")) {
      Chapter& chapter = episode.chapters.emplace_back();
      chapter.path = chapterNode.attribute("path").value();
      chapter.canvas = chapterNode.attribute("canvas").value();
      chapter.assets = ReadAssets(chapterNode);
      for (const auto& metric : chapterNode.child("metrics").children("m"))
        chapter.metrics[metric.attribute("k").value()] = metric.attribute("v").value();
    }
  }
  return manifest;
}

// Returns each file of the story once, in the order in which they first appear. The source files of the
// chapters aren't needed to play them, and are left out.
std::vector<AssetManifest::Asset> AssetManifest::Assets() const {
  std::unordered_set<std::string> sourceFiles;
  std::vector<Asset> listed;
  for (const Episode& episode : episodes) {
    listed.insert(listed.end(), episode.assets.begin(), episode.assets.end());
    for (const Chapter& chapter : episode.chapters) {
      listed.insert(listed.end(), chapter.assets.begin(), chapter.assets.end());
      sourceFiles.insert({chapter.path, chapter.canvas});
    }
  }

  std::vector<Asset> result;
  std::unordered_map<std::string, std::size_t> indexByPath;
  for (const Asset& asset : listed) {
    if (asset.path.empty() || sourceFiles.contains(asset.path)) continue;
    const auto [entry, isNew] = indexByPath.try_emplace(asset.path, result.size());
    if (isNew) result.push_back(asset);
    // If a file appears with different hashes, the last one counts.
    result[entry->second].hash = asset.hash;
  }
  return result;
}

}  // namespace Plotvane
