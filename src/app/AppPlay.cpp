#include <algorithm>

#include "app/AppFlows.h"

namespace Plotvane {

void AppController::StartPlaying(Task<> flow) {
  playing.Stop();
  // A banner that is still on its way would lie under the loading screen, and the story would wait for it.
  resuming.Stop();
  playing = stage->scheduler.Start(std::move(flow));
}

Task<> AppController::PlayFromSave() {
  menu->CloseAllModals();
  // A season list that can't be closed was no open menu, so nobody hears of its end.
  menuHold.reset();
  stage->presenter->CloseDialogs();
  stage->player.engine.Reset();
  SaveData& save = *saves->GetSaveData();
  std::optional<Drama::DramaData::Place> place = drama->FindChapter(save.chapterId);
  if (!place) {
    // Another version of the story, or a damaged save: the episode's first chapter is always there.
    const auto episode = std::ranges::find(drama->episodes, save.episodeId, &Drama::DramaData::Episode::id);
    place = {.episode = episode == drama->episodes.end()
                            ? 0
                            : static_cast<std::size_t>(episode - drama->episodes.begin())};
    save.episodeId = drama->episodes[place->episode].id;
    save.chapterId = drama->episodes[place->episode].chapters.front().id;
    save.commandId.reset();
    saves->Save();
  }
  co_await LoadResources(drama->episodes[place->episode].chapters[place->chapter]);
  co_await Play();
}

Task<> AppController::Play() {
  ApplyOrientation();
  menu->SelectSeason(saves->GetSaveData()->episodeId);
  storyStarted = true;
  StoryPlayer& player = stage->player;
  player.language = userSettings.language.value_or("");
  player.japaneseMode = session->IsJapaneseMode();
  const auto load = [this] { return stage->player.Load(*drama, *saves->GetSaveData()); };
  co_await Insist(load);

  const auto& position = saves->GetSaveData()->commandId;
  if (!position || !player.engine.HasCommand(*position)) saves->SetCommand({}, false, {});
  UpdatePlayerName(saves->GetSaveData()->nickName.value_or(drama->defaultPlayerName));
  session->Init(drama);
  const std::function<bool()> isBonusTaken = [this] { return loginBonus.IsDone(); };
  co_await stage->scheduler.Until(isBonusTaken);
  co_await SetupNickname();
  co_await ShowAdBeforeChapter();
  // Until the first picture is there, nothing black is seen.
  loading->ShowScreen(true);
  co_await player.Begin();
  loading->ShowScreen(false);
}

Task<> AppController::SetupNickname() {
  menu->onNameEntered = [this](const std::string& name) { EnterName(name); };
  if (!saves->GetSaveData()->nickName.value_or("").empty()) co_return;
  menu->nickname = drama->defaultPlayerName;
  EnterName((co_await menu->ShowNameInput(false)).value_or(""));
}

void AppController::EnterName(const std::string& name) {
  auto& nickName = saves->GetSaveData()->nickName;
  const std::string chosen = !name.empty()                    ? name
                             : !nickName.value_or("").empty() ? *nickName
                                                              : drama->defaultPlayerName;
  if (nickName == chosen) return;
  nickName = chosen;
  saves->Save();
  UpdatePlayerName(chosen);
}

void AppController::UpdatePlayerName(const std::string& name) {
  stage->player.engine.GetVariables()["player"] = name;
  menu->nickname = name;
}

Task<> AppController::ShowAdBeforeChapter() {
  const bool isFirst = !std::exchange(hasPlayed, true);
  constexpr auto Interstitial = AdsManager::Network::SegmentedInterstitial;
  if (isFirst || !ads->IsReady(Interstitial)) {
    co_await menu->ShowAd(isFirst ? GameService::BannerPlacement::Launch
                                  : GameService::BannerPlacement::Start);
    co_return;
  }
  // The chapter begins whether or not the advert was seen.
  const Answer<bool> over;
  const auto end = [over] { over.Set(true); };
  ads->Show(Interstitial, end, end);
  co_await over.Received(stage->scheduler);
}

void AppController::ApplyOrientation() {
  // A window that still has the shape it was given takes that of the story; whoever has shaped it knows
  // better.
  const int width = window.Width(), height = window.Height();
  const bool isOurs = width == givenShape.width && height == givenShape.height;
  const bool isLandscape = drama->orientation == Drama::DramaData::Orientation::Landscape;
  if (!isOurs || (width > height) == isLandscape) return;
  window.Resize(height, width);
  givenShape = {height, width};
}

}  // namespace Plotvane
