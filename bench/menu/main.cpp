// What the menus cost: the frame that opens one, a frame while it is open, and both again after many
// openings. And the jackpot, which the game makes at its start and opens when somebody plays.
#include <fstream>

#include "Bench.h"
#include "platform/text/DefaultFont.h"
#include "platform/window/Window.h"
#include "ui/menu/MenuUI.h"
#include "ui/minigames/Jackpot.h"

namespace {

using namespace Plotvane;
using Bench::Measure;

/// The memory that the program holds now.
std::string Memory() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("VmRSS:")) return line.substr(line.find_first_of("0123456789"));
  }
  return "unknown";
}

}  // namespace

int main() {
  std::string error;
  const auto font = Bench::Need(LoadDefaultFont(error), error);
  const auto window =
      Bench::Need(Window::Open({.width = 720, .height = 1280, .headless = true}, error), error);
  Ui::Canvas canvas(window->GetGraphics(), font);
  canvas.SetSize(window->Width(), window->Height());
  LocalizedText texts;
  Scheduler scheduler;
  const Clock clock;
  const auto menu = Bench::Need(MenuUI::Create(canvas, texts, scheduler, clock, error), error);
  menu->Shop().SetProducts(std::vector<ShopUI::Product>(12, {.priceText = "$ 4.99", .amount = 100}));
  const auto frame = [&] {
    canvas.Update(1 / 60.0f, {});
    canvas.Draw(window->Screen());
    window->GetGraphics().ReadTexel(window->Screen(), {});  // waits until it is drawn
  };
  const auto open = [&] {
    menu->Show(MenuUI::Screen::Main);
    frame();
    menu->ShowShop(ShopUI::Tab::Rubies);
    frame();
    menu->CloseMenu(true);
    frame();
  };

  Measure("no menu, one frame", 100, frame);
  Measure("menu and shop, opened and closed", 20, open, Memory());
  for (int i = 0; i < 200; ++i) open();
  Measure("the same after 200 times", 20, open, Memory());
  menu->ShowShop(ShopUI::Tab::Rubies);
  Measure("shop that is open, one frame", 100, frame);
  menu->CloseMenu(true);

  AudioMixer mixer;
  Settings settings("");
  Random random(1);
  std::unique_ptr<Jackpot> jackpot;
  Measure("jackpot, made", 10, [&] {
    jackpot.reset();
    jackpot =
        Bench::Need(Jackpot::Create(canvas.Root(), {canvas, texts, mixer, settings, random}, error), error);
  });
  Measure("jackpot, its first frame", 1, [&] {
    jackpot->StartGame({});
    frame();
  });
  Measure("jackpot, one frame", 100, frame);
}
