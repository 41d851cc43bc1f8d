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

std::optional<AssetManifest> AssetManifest::Parse(std::string_view text) {
  if (text.empty()) return std::nullopt;
  pugi::xml_document document;
  const pugi::xml_parse_result result = document.load_buffer(text.data(), text.size());
  const pugi::xml_node root = document.child("manifest");
  if (!result || !root) {
    Log::Error(std::string("The story's manifest can't be read: ") +
               (result ? "it has no <manifest> element" : result.description()));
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

std::vector<AssetManifest::Asset> AssetManifest::Assets() const {
  std::vector<Asset> result;
  std::unordered_map<std::string, std::size_t> indices;
  std::unordered_set<std::string> sources;
  const auto add = [&](const std::vector<Asset>& assets) {
    for (const Asset& asset : assets) {
      if (asset.path.empty()) continue;
      const auto [entry, isNew] = indices.try_emplace(asset.path, result.size());
      if (isNew) result.push_back(asset);
      result[entry->second].hash = asset.hash;
    }
  };
  for (const Episode& episode : episodes) {
    add(episode.assets);
    for (const Chapter& chapter : episode.chapters) {
      add(chapter.assets);
      sources.insert({chapter.path, chapter.canvas});
    }
  }
  std::erase_if(result, [&](const Asset& asset) { return sources.contains(asset.path); });
  return result;
}

}  // namespace Plotvane
