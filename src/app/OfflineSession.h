#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "app/LocalSaveStore.h"
#include "app/Theatre.h"
#include "platform/files/Settings.h"

namespace Plotvane {

/// Reads a whole story without a server: goes on where the reader stopped, leads from chapter to chapter, and
/// sells options for rubies that are kept on the device.
class OfflineSession : private Content::IListener {
 public:
  struct Story {
    Drama::DramaData drama;
    /// Rubies, by the names under which options are bought.
    std::map<std::string, int> prices;

    /// "drama.dat" and "products.txt" of a folder; none when there is no story in it.
    static std::optional<Story> Read(const std::filesystem::path& folder, const RecordTypes& types);
  };

  OfflineSession(Theatre& theatre, Story story, LocalSaveStore& saves, Settings& settings);
  ~OfflineSession() override;

  void Resume();
  void StartAnew();
  void Step(float seconds) { saves.Tick(seconds); }

 private:
  struct Place {
    std::size_t episode = 0, chapter = 0;
  };

  /// Where the save stands; none when the story has no such chapter.
  std::optional<Place> CurrentPlace();
  /// Begins a chapter with the variables that the reader brings along.
  void StartChapter(Place place, const Engine::Variables& variables);
  void Play();
  void Restart();
  void ShowChapterEnd();

  int GetPrice(const std::string& id) const;
  void Buy(const std::string& id, const std::function<void()>& onBought);
  std::string Text(const std::string& key, int first, int second) const;

  void OnInput(const Engine::Target& nextCommandId) override;
  bool OnChoice(const std::string& commandId, const std::string& nextCommandId,
                const std::string& purchaseId) override;
  void OnChapterEnd(const std::string& commandId) override;
  void OnJumpToChapter(const std::string& commandId, const std::string& nextChapterId) override;
  void OnEpisodeEnd(const std::string&) override {}
  void OnPause(bool) override {}
  void SaveBacklog();

  Theatre& theatre;
  Story story;
  LocalSaveStore& saves;
  Settings& settings;
};

}  // namespace Plotvane
