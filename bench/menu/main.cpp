// What the menus cost: the frame that opens one, a frame while it is open, and both again after many
// openings. And the jackpot, which the game makes when somebody first plays.
#include <fstream>

#include "Screen.h"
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
  Bench::Screen screen;
  LocalizedText texts;
  Scheduler scheduler;
  const Clock clock;
  const auto menu =
      Bench::Need(MenuUI::Create(screen.canvas, texts, scheduler, clock, screen.error), screen.error);
  menu->Shop().SetProducts(std::vector<ShopUI::Product>(12, {.priceText = "$ 4.99", .amount = 100}));
  const auto frame = [&] { screen.Frame(); };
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
    jackpot = Bench::Need(
        Jackpot::Create(screen.canvas.Root(), {screen.canvas, texts, mixer, settings, random}, screen.error),
        screen.error);
  });
  Measure("jackpot, its first frame", 1, [&] {
    jackpot->StartGame({});
    frame();
  });
  Measure("jackpot, one frame", 100, frame);
}
