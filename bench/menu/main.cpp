// Measures opening the menus, at first and after many times, and the frames while one is open. Also measures
// the jackpot mini-game.
#include <fstream>

#include "Screen.h"
#include "ui/menu/MenuUI.h"
#include "ui/minigames/Jackpot.h"

namespace {

using namespace Plotvane;
using Bench::Measure;

/// Returns the memory that the program uses, such as "81234 kB".
std::string MemoryUsage() {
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
      Bench::Require(MenuUI::Create(screen.canvas, texts, scheduler, clock, screen.error), screen.error);
  menu->Shop().SetProducts(std::vector<ShopUI::Product>(12, {.priceText = "$ 4.99", .amount = 100}));
  const auto runFrame = [&] { screen.RunFrame(); };
  const auto openMenuAndShop = [&] {
    menu->Show(MenuUI::Screen::Main);
    runFrame();
    menu->ShowShop(ShopUI::Tab::Rubies);
    runFrame();
    menu->CloseMenu(true);
    runFrame();
  };

  Measure("no menu, one frame", 100, runFrame);
  Measure("open and close menu and shop", 20, openMenuAndShop, MemoryUsage());
  for (int i = 0; i < 200; ++i) openMenuAndShop();
  Measure("open and close menu and shop, after 200 times", 20, openMenuAndShop, MemoryUsage());
  menu->ShowShop(ShopUI::Tab::Rubies);
  Measure("shop, one frame", 100, runFrame);
  menu->CloseMenu(true);

  AudioMixer mixer;
  Settings settings("");
  Random random(1);
  std::unique_ptr<Jackpot> jackpot;
  Measure("create the jackpot", 10, [&] {
    jackpot.reset();
    jackpot = Bench::Require(
        Jackpot::Create(screen.canvas.Root(), {screen.canvas, texts, mixer, settings, random}, screen.error),
        screen.error);
  });
  Measure("jackpot, first frame", 1, [&] {
    jackpot->StartGame({});
    runFrame();
  });
  Measure("jackpot, one frame", 100, runFrame);
}
