// What texts cost: shaping a page, one frame of a line that types out, and the quads of a page at rest.
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>

#include "platform/text/DefaultFont.h"
#include "platform/ui/Canvas.h"
#include "platform/ui/Text.h"
#include "platform/window/Window.h"

namespace {

using namespace Plotvane;

void Measure(const char* name, int times, const std::function<void(int)>& work) {
  work(0);
  const auto begin = std::chrono::steady_clock::now();
  for (int i = 1; i <= times; ++i) work(i);
  const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - begin;
  std::printf("%-44s %8.3f ms\n", name, taken.count() / times);
}

std::string Repeat(const std::string& text, int times) {
  std::string all;
  for (int i = 0; i < times; ++i) all += text;
  return all;
}

}  // namespace

int main() {
  std::string error;
  const auto font = LoadDefaultFont(error);
  const auto window = font ? Window::Open({.width = 720, .height = 1280, .headless = true}, error) : nullptr;
  if (!window) {
    std::fprintf(stderr, "%s\n", error.c_str());
    return EXIT_FAILURE;
  }

  const std::string english =
      Repeat("The lamp went out, and for a moment the whole coast held its breath. ", 15);
  const std::string russian = Repeat("Лампа погасла, и на мгновение всё побережье затаило дыхание. ", 17);
  const std::string japanese = Repeat("灯りが消え、海岸は一瞬、息を止めた。", 30);
  const TextStyle style{.size = 30, .maxWidth = 660};
  const auto shape = [&](const std::string& text) {
    return [&, marked = ParseMarkup(text)](int) { LayOutText(*font, marked, style); };
  };
  Measure("page of English, 1,000 letters, laid out", 200, shape(english));
  Measure("page of Russian, 1,000 letters, laid out", 200, shape(russian));
  Measure("page of Japanese, 500 characters, laid out", 200, shape(japanese));

  Ui::Canvas canvas(window->GetGraphics(), font);
  canvas.SetSize(window->Width(), window->Height());
  auto& text = static_cast<Ui::Text&>(canvas.Root().Add(std::make_shared<Ui::Text>()));
  text.SetText(english);
  const auto draw = [&](int) {
    canvas.Draw(window->Screen());
    window->GetGraphics().ReadTexel(window->Screen(), {});  // waits until it is drawn
  };
  Measure("page at rest, one frame drawn", 100, draw);
  const std::string line = english.substr(0, 200);
  Measure("line of 200 letters that types, one frame", 199, [&](int letters) {
    const auto shown = static_cast<std::size_t>(letters);
    text.SetText(line.substr(0, shown) + "<color=#00000000>" + line.substr(shown) + "</color>");
    draw(letters);
  });
  text.SetText("");
  Measure("empty canvas, one frame", 100, draw);
  Ui::Element& veil = canvas.Root().Add(std::make_shared<Ui::Element>());
  veil.SetWidth(Ui::Length::Fill());
  veil.SetHeight(Ui::Length::Fill());
  veil.look.fill = {0, 0, 0, 0.5f};
  Measure("veil over the whole screen, one frame", 100, draw);
  return EXIT_SUCCESS;
}
