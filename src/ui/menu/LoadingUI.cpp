#include "ui/menu/LoadingUI.h"

#include <algorithm>
#include <cmath>
#include <sstream>

#include "platform/ui/Layout.h"
#include "platform/ui/Text.h"
#include "ui/common/ScreenLayout.h"

namespace Plotvane {
namespace {

constexpr float TurnsPerSecond = 0.9f;
/// Most answers come sooner: a mark that only flashes up would disturb.
constexpr float SecondsUnseen = 0.3f;
constexpr float VeilOpacity = 0.4f;
/// What lies below can be read after a fifth of it; the rest fades away softly.
constexpr float FadeSeconds = 0.3f;
/// A frame that took longer would cut the fading off.
constexpr float LongestStep = 0.05f;

/// With two decimals at most: "1.5".
std::string Megabytes(int kilobytes) {
  std::ostringstream text;
  text.precision(9);
  text << std::nearbyint(static_cast<double>(static_cast<float>(kilobytes)) / 1024 * 100) / 100;
  return text.str();
}

}  // namespace

std::unique_ptr<LoadingUI> LoadingUI::Create(Ui::Canvas& canvas, LocalizedText& texts, Scheduler& scheduler,
                                             std::string& error) {
  auto read = LoadScreenLayout(canvas, texts, "loading", error);
  if (!read) return nullptr;
  std::unique_ptr<LoadingUI> loading(new LoadingUI(std::move(read)));
  canvas.Root().Add(loading->root);
  error = loading->Bind(canvas);
  if (!error.empty()) return nullptr;
  loading->modal = MenuModalUI::Create(canvas, *loading->root, texts, scheduler, error);
  if (!loading->modal) return nullptr;
  // The screen below is calm enough to stay in sight.
  loading->root->Children().back()->background.fill.a = VeilOpacity;
  return loading;
}

LoadingUI::~LoadingUI() {
  root->Remove();
}

std::string LoadingUI::Bind(Ui::Canvas& canvas) {
  Ui::Element* mark = nullptr;
  const std::string missing = Ui::Binder(*root)
                                  .Bind("screen", screen)
                                  .Bind("hud", hud)
                                  .Bind("mark", mark)
                                  .Bind("progressBar", progressBar)
                                  .Bind("progress", progress)
                                  .Bind("dataSize", dataSize)
                                  .Bind("version", version)
                                  .Missing();
  if (!missing.empty()) return missing;
  canvas.AddBackHandler(*screen, [this] { return isScreenShown; });
  canvas.AddBackHandler(*hud, [] { return true; });
  root->onFrame = [this](float seconds) {
    FadeOut(seconds);
    UpdateHud();
  };
  mark->onFrame = [mark](float seconds) {
    mark->transform.degrees = std::fmod(mark->transform.degrees - 360 * TurnsPerSecond * seconds, 360.0f);
    mark->Parent()->transform.opacity =
        std::min(1.0f, mark->Parent()->transform.opacity + seconds / SecondsUnseen);
  };
  SetVersion("");
  screen->SetActive(false);
  hud->SetActive(false);
  ShowScreen(true);
  return "";
}

void LoadingUI::ShowScreen(bool visible) {
  if (visible == isScreenShown) return;
  isScreenShown = visible;
  screen->blocksPointer = visible;
  if (visible) {
    screen->transform.opacity = 1;
    faded = 0;
    screen->SetActive(true);
    dataSize->SetActive(false);
    progressBar->SetActive(false);
  }
  UpdateHud();
}

void LoadingUI::FadeOut(float seconds) {
  if (isScreenShown || !screen->IsActive()) return;
  faded = std::min(1.0f, faded + std::min(seconds, LongestStep) / FadeSeconds);
  screen->transform.opacity = std::pow(1 - faded, 3.0f);
  if (faded >= 1) screen->SetActive(false);
}

std::shared_ptr<const void> LoadingUI::ShowHUD() {
  std::shared_ptr<const void> hold = hudHold.lock();
  if (!hold) {
    hold = std::make_shared<char>();
    hudHold = hold;
  }
  UpdateHud();
  return hold;
}

void LoadingUI::UpdateHud() {
  const bool visible = !hudHold.expired() && !isScreenShown;
  if (visible == hud->IsActive()) return;
  hud->Children().front()->transform.opacity = -1;
  hud->SetActive(visible);
}

void LoadingUI::SetVersion(const std::string& text) {
  version->SetText(text);
  version->SetActive(!text.empty());
}

void LoadingUI::SetProgress(float fraction) {
  progressBar->SetActive(true);
  progress->SetWidth(Ui::Length::Share(std::clamp(fraction, 0.0f, 1.0f)));
}

void LoadingUI::SetDataSize(int doneKb, int totalKb) {
  dataSize->SetActive(totalKb > 0);
  dataSize->SetText(Megabytes(doneKb) + "MB / " + Megabytes(totalKb) + "MB");
}

Task<std::string> LoadingUI::ShowList(std::string message, std::vector<std::string> options,
                                      std::string chosen) {
  const auto answer =
      co_await modal->ShowList(std::move(message), std::move(options), std::move(chosen), false);
  co_return answer.value_or("");
}

Task<> LoadingUI::ShowMessage(std::string caption, std::string message) {
  return modal->ShowMessage(std::move(caption), std::move(message));
}

}  // namespace Plotvane
