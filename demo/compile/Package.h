#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "Story.h"
#include "story/Chapter.h"
#include "story/DramaData.h"

namespace Plotvane::Compile {

/// Writes a file, with its folders: whole or, on a full disk, not at all.
void Write(const std::filesystem::path& file, ByteView bytes);
/// Copies a file where the content differs, whatever the dates say: whole or, on a full disk, not at all.
void Publish(const std::filesystem::path& from, const std::filesystem::path& to);

/// A story as a server hands it out: each file under the digest of its content, which languages share where
/// they can, and a manifest for each language that tells which digest stands for which file.
class Package {
 public:
  explicit Package(std::filesystem::path folder) : folder(std::move(folder)) {}

  /// Names under which the choices of a chapter are reported, by their commands.
  using Metrics = std::map<std::string, std::string>;
  static Metrics MetricsOf(const Chapter& chapter);

  /// `files` holds the story in one language, `metrics` belongs to its chapters in their order.
  void Add(const std::string& language, const Drama::DramaData& drama, const std::filesystem::path& files,
           const std::string& dataFile, const std::vector<Metrics>& metrics) const;
  /// "products.txt": name, rubies and chapter of each option that costs something.
  void Sell(const std::map<std::string, Offer>& offers) const;

 private:
  /// Returns the digest.
  std::string Keep(const std::filesystem::path& file) const;

  std::filesystem::path folder;
};

}  // namespace Plotvane::Compile
