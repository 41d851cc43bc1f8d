#include "app/Theatre.h"

#include "base/Assets.h"
#include "modules/Audio.h"
#include "modules/QuickTime.h"
#include "nodes/SceneNodes.h"
#include "platform/text/DefaultFont.h"
#include "platform/ui/Button.h"

namespace Plotvane {

namespace {

template <class Test>
Ui::Element* FirstButton(Ui::Element& element, const Test& test) {
  if (!element.IsShown()) return nullptr;
  if (element.Is<Ui::Button>() && test(element)) return &element;
  for (const auto& child : element.Children()) {
    if (Ui::Element* button = FirstButton(*child, test)) return button;
  }
  return nullptr;
}

}  // namespace

std::unique_ptr<Theatre> Theatre::Open(Window& window, const StoryPlayer::Services& services,
                                       const Options& options, std::string& error) {
  auto font = LoadDefaultFont(error);
  if (!font) return nullptr;
  std::unique_ptr<Theatre> theatre(new Theatre(window, services, options, font));
  error = theatre->RaiseCurtain(options);
  if (!error.empty()) return nullptr;
  return theatre;
}

Theatre::Theatre(Window& window, const StoryPlayer::Services& services, const Options& options,
                 std::shared_ptr<const Font> font)
    : window(window),
      keepsSound(options.record),
      workers(scheduler),
      media(services.files, scheduler, workers, mixer, &window.GetGraphics()),
      videos({.output = {window.GetGraphics(), mixer, !options.audible}, .cacheFolder = options.cacheFolder}),
      canvas(window.GetGraphics(), font),
      player(services),
      scene(CreateScene2D(player.engine, media, font, random, &videos)),
      quickTime(std::make_shared<QuickTime>(player.engine, media)),
      recorder(mixer) {
  const auto audio = std::make_shared<Audio>(player.engine, media);
  audio->onMainVolume = [this](float volume) { videos.SetGlobalVolume(volume); };
  player.engine.RegisterModule(audio);
  player.engine.RegisterModule(scene);
  player.engine.RegisterModule(quickTime, false, -100);
  player.onSceneLayout = [this](const Drama::Scene2DData& layout) {
    // The old place stays in sight until the new one is ready.
    curtain = this->window.GetGraphics().TakeTarget(this->window.Width(), this->window.Height());
    scene->RenderTo(curtain);
    scene->SetLayout(layout);
  };
  player.language = options.language;
  if (options.audible) loudspeakers = std::make_unique<AudioDevice>(mixer);
}

Theatre::~Theatre() {
  player.content->SetUiHost(nullptr);
}

std::string Theatre::RaiseCurtain(const Options& options) {
  // Stories come in more languages than the program's own texts.
  const auto own = AssetPath("texts/" + options.language + ".txt");
  texts.SetI18N(LocalizedText::ReadTable(std::filesystem::exists(own) ? own : AssetPath("texts/en.txt")));
  std::string error;
  view = GameUIView::Create(canvas, texts, error);
  if (!view) return error;
  presenter = std::make_unique<GameUIPresenter>(*view, static_cast<GameUIPresenter::IListener&>(*this));
  player.japaneseMode = options.language == "ja";
  presenter->SetJapaneseMode(player.japaneseMode);
  player.content->SetUiHost(presenter.get());
  player.experimental->moveTextBox = [this](float x) { view->TextBox().MoveSideways(x); };
  canvas.AddBackReceiver(view->Root(), [this] { return OnBack(); });
  return "";
}

void Theatre::Step(float seconds, const Input& input) {
  scheduler.Step(seconds);
  canvas.SetSize(window.Width(), window.Height());
  Ui::InputUse used = canvas.Update(seconds, input);
  const bool spacePressed = input.spacePressed && !used.keys && !backlogVisible;
  if (spacePressed) player.engine.QueueTap();
  player.engine.StepFrame({.seconds = seconds,
                           .screenWidth = window.Width(),
                           .screenHeight = window.Height(),
                           .pointerX = input.pointer.x,
                           .pointerY = input.pointer.y,
                           .pointerPressed = input.pointerPressed,
                           .pointerOverUi = used.pointer,
                           .backPressed = input.backPressed && !used.back,
                           .spacePressed = spacePressed});
  videos.Update(seconds);
  view->QuickTime().Show(quickTime->CurrentGame());
  if (!loudspeakers) {
    recorder.Advance(seconds);
    if (!keepsSound) recorder.Clear();
  }
  scheduler.EndFrame();
}

void Theatre::Draw() {
  if (!player.IsLoading()) curtain.reset();
  if (curtain) {
    window.GetGraphics().Blit(curtain, window.Screen());
  } else {
    scene->RenderTo(window.Screen());
  }
  canvas.Draw(window.Screen());
}

void Theatre::SetPaused(bool paused) {
  if (loudspeakers) loudspeakers->SetPaused(paused);
}

Vec2 Theatre::PlaceToTap() {
  std::optional<Vec2> place = FirstAnswer();
  if (!place && !player.content->IsWaiting()) place = scene->FirstClickable(window.Width(), window.Height());
  if (place) return *place;
  Vec2 open{static_cast<float>(window.Width()) / 2, static_cast<float>(window.Height()) - 1};
  while (open.y > 0 && canvas.IsOverElement(open)) open.y -= 10;
  return open;
}

std::optional<Vec2> Theatre::FirstAnswer() {
  canvas.LayOutNow();
  Ui::Element* button = nullptr;
  for (const char* layer : {"dialogs", "questions"}) {
    auto* asking = view->Root().Find(layer);
    // A question's "no" stands before its "yes".
    if (asking && !button)
      button = FirstButton(*asking, [](auto& element) { return element.name != "cancel"; });
  }
  if (!button) return {};
  const Rect& area = button->Area();
  return button->ToCanvas().Apply({area.x + area.width / 2, area.y + area.height / 2}) *
         canvas.PixelsPerUnit();
}

// --- The story screen

int Theatre::GetPremiumPrice(const std::string& purchaseID) {
  return premiumPrice ? premiumPrice(purchaseID) : 0;
}

void Theatre::BuyPremium(const std::string& purchaseID, std::function<void()> onBought) {
  if (buyPremium) buyPremium(purchaseID, std::move(onBought));
}

std::string Theatre::GetBacklogText() {
  return player.backlog ? player.backlog->GetText() : "";
}

void Theatre::OnBacklogVisible(bool visible) {
  backlogVisible = visible;
  player.engine.SetPaused(visible);
}

bool Theatre::OnBack() {
  if (presenter->CloseTopmost()) return true;
  player.engine.ApplyTextSettings(false, true, true);
  return false;
}

}  // namespace Plotvane
