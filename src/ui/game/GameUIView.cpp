#include "ui/game/GameUIView.h"

#include "ui/common/ScreenLayout.h"

namespace Plotvane {

std::unique_ptr<GameUIView> GameUIView::Create(Ui::Canvas& canvas, LocalizedText& texts, std::string& error) {
  const auto root = LoadScreenLayout(canvas, texts, "game", error);
  if (!root) return nullptr;
  canvas.Root().Add(root);
  std::unique_ptr<GameUIView> view(new GameUIView(canvas, root, error));
  return error.empty() ? std::move(view) : nullptr;
}

// Creates the parts of the story screen, such as the text box. Each part controls one element of the layout.
GameUIView::GameUIView(Ui::Canvas& canvas, std::shared_ptr<Ui::Element> root, std::string& layoutErrors)
    : canvas(canvas), root(std::move(root)) {
  Ui::Element* clickablesRoot = nullptr;
  Ui::Element* textBoxRoot = nullptr;
  Ui::Element* quickTimeRoot = nullptr;
  Ui::Element* questionsRoot = nullptr;
  Ui::Element* backlogRoot = nullptr;
  Ui::Element* dialogsRoot = nullptr;
  const auto openBacklog = [this] {
    if (onBacklogButton) onBacklogButton();
  };
  layoutErrors += Ui::Binder(*this->root)
                      .Bind("things", clickablesRoot)
                      .Bind("textBox", textBoxRoot)
                      .Bind("quickTime", quickTimeRoot)
                      .Bind("questions", questionsRoot)
                      .Bind("backlog", backlogRoot)
                      .Bind("dialogs", dialogsRoot)
                      .Bind("tapEffect", tapEffect)
                      .Bind("afterGame", tapBlocker)
                      .OnClick("openBacklog", openBacklog)
                      .Errors();
  if (!layoutErrors.empty()) return;  // The caller then discards this object.
  clickables.emplace(*clickablesRoot);
  textBox.emplace(*textBoxRoot, layoutErrors);
  quickTime.emplace(*quickTimeRoot, layoutErrors);
  questions.emplace(*questionsRoot, layoutErrors);
  backlog.emplace(*backlogRoot, layoutErrors);
  modal.emplace(*dialogsRoot);
  tapEffect->SetActive(false);
  // After a quick-time event, the player may still be tapping. `tapBlocker` consumes these taps until its
  // input delay (set in the layout) is over.
  tapBlocker->onFrame = [this](float) {
    if (tapBlocker->IsInputDelayOver()) tapBlocker->SetActive(false);
  };
  canvas.onPress = [this](Vec2 pixel) { HandlePress(pixel); };
}

GameUIView::~GameUIView() {
  canvas.onPress = {};
  root->Remove();
}

void GameUIView::RenderTo(const RenderTargetPtr& target) {
  textBox->CompleteTyping();
  canvas.DrawLayer(*root, target);
}

void GameUIView::SetJapaneseMode(bool isTextJapanese) {
  textBox->SetJapaneseMode(isTextJapanese);
  questions->japaneseMode = isTextJapanese;
}

bool GameUIView::ShowQuickTimeGameIfRunning(const QuickTimeGame& game) {
  const bool isRunning = !std::holds_alternative<std::monostate>(game);
  textBox->SetButtonsVisible(!isRunning);
  quickTime->Show(game, textBox->ButtonRowHeight());
  return isRunning;
}

void GameUIView::HandlePress(Vec2 pixel) {
  const Vec2 position = pixel * (1 / canvas.PixelsPerUnit());
  ShowTapEffect(position);
  questions->HandlePress(position);
}

// Shows an expanding circle that fades out where the player has tapped. `position` is in canvas units.
void GameUIView::ShowTapEffect(Vec2 position) {
  constexpr float DurationSeconds = 0.45f;
  constexpr float InitialScale = 0.3f, ScaleGrowth = 0.9f;
  Ui::Element& effect = root->Add(tapEffect->Copy());
  effect.SetActive(true);
  effect.transform.opacity = 0;
  effect.onFrame = [&effect, position, elapsed = 0.0f](float seconds) mutable {
    // Wait for the first layout pass: the effect can't be centered before its size is known.
    if (effect.Bounds().width <= 0) return;
    elapsed += seconds;
    const float progress = elapsed / DurationSeconds;
    effect.transform.offset = position - effect.Bounds().Center();
    effect.transform.scale = Vec2{1, 1} * (InitialScale + ScaleGrowth * progress);
    effect.transform.opacity = 1 - progress;
    if (progress >= 1) effect.Remove();
  };
}

}  // namespace Plotvane
