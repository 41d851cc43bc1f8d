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

GameUIView::GameUIView(Ui::Canvas& canvas, std::shared_ptr<Ui::Element> root, std::string& missing)
    : canvas(canvas), root(std::move(root)) {
  Ui::Element *box = nullptr, *game = nullptr, *choices = nullptr, *log = nullptr, *dialogs = nullptr,
              *inScene = nullptr;
  missing += Ui::Binder(*this->root)
                 .Bind("things", inScene)
                 .Bind("textBox", box)
                 .Bind("quickTime", game)
                 .Bind("questions", choices)
                 .Bind("backlog", log)
                 .Bind("dialogs", dialogs)
                 .Bind("tapEffect", tapEffect)
                 .Bind("afterGame", tapBlocker)
                 .OnClick("openBacklog",
                          [this] {
                            if (onBacklogButton) onBacklogButton();
                          })
                 .Missing();
  if (!missing.empty()) return;
  clickables.emplace(*inScene);
  textBox.emplace(*box, missing);
  quickTime.emplace(*game, missing);
  questions.emplace(*choices, missing);
  backlog.emplace(*log, missing);
  modal.emplace(*dialogs);
  tapEffect->SetActive(false);
  tapBlocker->onFrame = [this](float) {
    if (tapBlocker->IsInputDelayOver()) tapBlocker->SetActive(false);
  };
  canvas.onPress = [this](Vec2 pixel) {
    ShowTapEffect(pixel);
    questions->NotePress(pixel * (1 / this->canvas.PixelsPerUnit()));
  };
}

GameUIView::~GameUIView() {
  canvas.onPress = {};
  root->Remove();
}

void GameUIView::RenderTo(const RenderTargetPtr& target) {
  textBox->CompleteTyping();
  canvas.DrawLayer(*root, target);
}

void GameUIView::SetJapaneseMode(bool on) {
  textBox->SetJapaneseMode(on);
  questions->japaneseMode = on;
}

bool GameUIView::ShowQuickTime(const QuickTimeGame& game) {
  const bool runs = !std::holds_alternative<std::monostate>(game);
  textBox->SetButtonsVisible(!runs);
  quickTime->Show(game, textBox->HeaderHeight());
  return runs;
}

void GameUIView::ShowTapEffect(Vec2 pixel) {
  constexpr float Seconds = 0.45f;
  Ui::Element& effect = root->Add(tapEffect->Copy());
  const Vec2 place = pixel * (1 / canvas.PixelsPerUnit());
  effect.SetActive(true);
  effect.onFrame = [&effect, place, age = 0.0f](float seconds) mutable {
    age += seconds;
    const float k = age / Seconds;
    const Rect area = effect.Area();
    effect.transform.offset = place - Vec2{area.x + area.width / 2, area.y + area.height / 2};
    effect.transform.scale = Vec2{1, 1} * (0.3f + 0.9f * k);
    effect.transform.opacity = 1 - k;
    if (k >= 1) effect.Remove();
  };
  effect.onFrame(0);
}

}  // namespace Plotvane
