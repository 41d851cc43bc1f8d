#include "ui/menu/LoadingUI.h"

#include <algorithm>
#include <cmath>
#include <sstream>

#include "platform/ui/Layout.h"
#include "platform/ui/Text.h"
#include "ui/common/ScreenLayout.h"

namespace Plotvane {
namespace {

constexpr float SpinnerTurnsPerSecond = 0.9f;
/// The loading indicator stays invisible for this time, and then takes the same time to fade in. Most
/// responses arrive earlier, and an indicator that only flashes up would be distracting.
constexpr float LoadingIndicatorDelaySeconds = 0.3f;
/// Lets the loading screen show through behind the dialogs.
constexpr float DialogBackdropOpacity = 0.4f;
constexpr float FadeOutSeconds = 0.3f;
/// Limits how far one frame advances the fade-out. The first frame after loading can take so long that the
/// screen would disappear at once.
constexpr float MaxFadeStepSeconds = 0.05f;

/// Formats a size in megabytes with at most two decimals, as in "1.5".
std::string FormatMegabytes(int kilobytes) {
  const double megabytes = static_cast<double>(static_cast<float>(kilobytes)) / 1024;
  std::ostringstream text;
  text.precision(9);
  text << std::nearbyint(megabytes * 100) / 100;
  return text.str();
}

/// Rotates the spinner, and fades in the box around it.
void AnimateSpinner(Ui::Element& spinner, float seconds) {
  float& degrees = spinner.transform.degrees;
  degrees = std::fmod(degrees - 360 * SpinnerTurnsPerSecond * seconds, 360.0f);
  // `LoadingUI::UpdateLoadingIndicator` starts the opacity at -1, so that the fade-in begins with a delay.
  float& opacity = spinner.Parent()->transform.opacity;
  opacity = std::min(1.0f, opacity + seconds / LoadingIndicatorDelaySeconds);
}

}  // namespace

// Creates the loading screen and the dialogs above it. Returns null and sets `error` on failure.
std::unique_ptr<LoadingUI> LoadingUI::Create(Ui::Canvas& canvas, LocalizedText& texts, Scheduler& scheduler,
                                             std::string& error) {
  auto layout = LoadScreenLayout(canvas, texts, "loading", error);
  if (!layout) return nullptr;
  std::unique_ptr<LoadingUI> loading(new LoadingUI(std::move(layout)));
  canvas.Root().Add(loading->root);
  error = loading->BindElements(canvas);
  if (!error.empty()) return nullptr;
  loading->modal = MenuModalUI::Create(canvas, *loading->root, texts, scheduler, error);
  if (!loading->modal) return nullptr;
  loading->modal->SetBackdropOpacity(DialogBackdropOpacity);
  return loading;
}

LoadingUI::~LoadingUI() {
  root->Remove();
}

// Finds the elements of the loading screen in its layout and sets their handlers. Returns an error message,
// or an empty string on success.
ErrorMessage LoadingUI::BindElements(Ui::Canvas& canvas) {
  Ui::Element* spinner = nullptr;
  const std::string layoutErrors = Ui::Binder(*root)
                                       .Bind("screen", screen)
                                       .Bind("hud", loadingIndicator)
                                       .Bind("mark", spinner)
                                       .Bind("progressBar", progressBar)
                                       .Bind("progress", progress)
                                       .Bind("dataSize", dataSize)
                                       .Bind("version", version)
                                       .Errors();
  if (!layoutErrors.empty()) return layoutErrors;

  // The loading screen and the loading indicator block the back key. While the loading screen fades out, the
  // screens below already receive the key.
  canvas.AddBackKeyHandler(*screen, [this] { return isScreenShown; });
  canvas.AddBackKeyHandler(*loadingIndicator, [] { return true; });
  root->onFrame = [this](float seconds) {
    UpdateFadeOut(seconds);
    UpdateLoadingIndicator();
  };
  spinner->onFrame = [spinner](float seconds) { AnimateSpinner(*spinner, seconds); };
  SetVersion("");
  loadingIndicator->SetActive(false);
  ShowScreen();
  return "";
}

void LoadingUI::ShowScreen() {
  if (isScreenShown) return;
  isScreenShown = true;
  screen->blocksPointer = true;
  screen->transform.opacity = 1;
  screen->SetActive(true);
  // `SetDataSize` and `SetProgress` show these elements again.
  dataSize->SetActive(false);
  progressBar->SetActive(false);
  UpdateLoadingIndicator();
}

// Starts to fade out the loading screen. `UpdateFadeOut` continues the fade-out in each frame.
void LoadingUI::HideScreen() {
  if (!isScreenShown) return;
  isScreenShown = false;
  screen->blocksPointer = false;
  fadeProgress = 0;
  UpdateLoadingIndicator();
}

void LoadingUI::UpdateFadeOut(float seconds) {
  if (isScreenShown || !screen->IsActive()) return;
  fadeProgress = std::min(1.0f, fadeProgress + std::min(seconds, MaxFadeStepSeconds) / FadeOutSeconds);
  // The opacity drops quickly at first (ease-out), so that the screen below soon becomes readable.
  screen->transform.opacity = std::pow(1 - fadeProgress, 3.0f);
  if (fadeProgress >= 1) screen->SetActive(false);
}

LoadingUI::LoadingIndicatorLock LoadingUI::ShowHUD() {
  LoadingIndicatorLock lock = currentIndicatorLock.lock();
  if (!lock) {
    lock = std::make_shared<char>();
    currentIndicatorLock = lock;
  }
  UpdateLoadingIndicator();
  return lock;
}

void LoadingUI::UpdateLoadingIndicator() {
  const bool visible = !currentIndicatorLock.expired() && !isScreenShown;
  if (visible == loadingIndicator->IsActive()) return;
  // `AnimateSpinner` increases the opacity. Starting below 0 keeps the box invisible for
  // `LoadingIndicatorDelaySeconds`.
  Ui::Element& box = *loadingIndicator->Children().front();
  box.transform.opacity = -1;
  loadingIndicator->SetActive(visible);
}

void LoadingUI::SetVersion(const std::string& text) {
  version->SetText(text);
  version->SetActive(!text.empty());
}

void LoadingUI::SetProgress(float fraction) {
  progressBar->SetActive(true);
  progress->SetWidth(Ui::Length::FractionOfParent(std::clamp(fraction, 0.0f, 1.0f)));
}

void LoadingUI::SetDataSize(int downloadedKb, int totalKb) {
  dataSize->SetActive(totalKb > 0);
  dataSize->SetText(FormatMegabytes(downloadedKb) + "MB / " + FormatMegabytes(totalKb) + "MB");
}

Task<std::string> LoadingUI::ShowList(std::string message, std::vector<std::string> options,
                                      std::string preselected) {
  const auto selected = co_await modal->ShowList(std::move(message), std::move(options),
                                                 std::move(preselected), /*closable=*/false);
  co_return selected.value_or("");
}

Task<> LoadingUI::ShowMessage(std::string caption, std::string message) {
  return modal->ShowMessage(std::move(caption), std::move(message));
}

}  // namespace Plotvane
