#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "app/LocalSaveStore.h"
#include "app/Shop.h"
#include "app/Stage.h"

namespace Plotvane {

/// Reads a whole story: goes on where the reader stopped, leads from chapter to chapter, and sells options.
class StorySession : private Content::IListener, private GameUIPresenter::IListener {
 public:
  struct Story {
    Drama::DramaData drama;
    /// Rubies, by the names under which options are bought.
    std::map<std::string, int> prices;

    /// "drama.dat" and "products.txt" of a folder; none when there is no story in it.
    static std::optional<Story> Read(const std::filesystem::path& folder, const RecordTypes& types);
  };

  StorySession(Stage& stage, const Drama::DramaData& drama, LocalSaveStore& saves, Shop& shop);
  ~StorySession() override;

  void Resume();
  void StartAnew();
  void Step(float seconds) { saves.Tick(seconds); }

  /// Hears of positions that are worth a copy elsewhere: choices, and where chapters begin and end.
  std::function<void(const SaveData&)> onProgress;

 private:
  using Place = Drama::DramaData::Place;

  /// Where the save stands; none when the story has no such chapter.
  std::optional<Place> CurrentPlace() const;
  /// Begins a chapter with the variables that the reader brings along.
  void StartChapter(Place place, const Engine::Variables& variables);
  void Play();
  Task<> PlayChapter();
  void Restart();
  void ShowChapterEnd();

  int GetPremiumPrice(const std::string& purchaseId) override { return shop.Price(purchaseId); }
  void BuyPremium(const std::string& purchaseId, std::function<void()> onBought) override;
  std::string GetBacklogText() override;
  std::string Text(const std::string& key, int first, int second) const;

  void OnInput(const Engine::Target& nextCommandId) override;
  bool OnChoice(const std::string& commandId, const std::string& nextCommandId,
                const std::string& purchaseId) override;
  void OnChapterEnd(const std::string& commandId) override;
  void OnJumpToChapter(const std::string& commandId, const std::string& nextChapterId) override;
  void Reach(const Engine::Target& position, bool delayed);
  void Report();

  Stage& stage;
  const Drama::DramaData& drama;
  LocalSaveStore& saves;
  Shop& shop;
  Scheduler::Handle playing;
};

}  // namespace Plotvane
