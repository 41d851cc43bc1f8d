#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include <pugixml.hpp>

#include "Story.h"
#include "story/Chapter.h"
#include "story/DramaData.h"

namespace Plotvane::Compile {

/// Writes a file completely or, if the disk is full, not at all. Creates missing folders.
void WriteFile(const std::filesystem::path& file, ByteView bytes);
/// Copies a file if the contents differ, so that unchanged files keep their dates. If the disk is full, the
/// old file remains. Creates missing folders.
void CopyIfChanged(const std::filesystem::path& from, const std::filesystem::path& to);

/// A story in the form in which servers offer it. Each file has the MD5 digest of its content as its name, so
/// that languages share equal files. A manifest per language lists the digests of the story's files.
class Package {
 public:
  explicit Package(std::filesystem::path folder) : folder(std::move(folder)) {}

  /// For analytics: names of a chapter's options, by the ids of their commands.
  using ChoiceMetrics = std::map<std::string, std::string>;
  static ChoiceMetrics GetChoiceMetrics(const Chapter& chapter);
  /// The metrics of all chapters, by the ids of the chapters.
  using MetricsByChapter = std::map<std::string, ChoiceMetrics>;

  /// `files` is the folder of the story in one language, and `dataFile` its main file there.
  void AddLanguage(const std::string& language, const Drama::DramaData& drama,
                   const std::filesystem::path& files, const std::string& dataFile,
                   const MetricsByChapter& metrics) const;
  /// Writes "products.txt": the name, price in rubies and chapter of each premium option.
  void WriteProducts(const PremiumOptions& options) const;

 private:
  void AddAssets(pugi::xml_node parent, const std::vector<std::string>& paths,
                 const std::filesystem::path& source) const;
  std::string AddFile(const std::filesystem::path& file) const;

  std::filesystem::path folder;
};

}  // namespace Plotvane::Compile
