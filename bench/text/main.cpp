// What texts cost: laying out a page, and frames in which one types out or rests.
#include "Screen.h"
#include "platform/ui/Text.h"

namespace {

using namespace Plotvane;
using Bench::Measure;

std::string Repeat(const std::string& text, int times) {
  std::string all;
  for (int i = 0; i < times; ++i) all += text;
  return all;
}

}  // namespace

int main() {
  Bench::Screen screen;
  const std::string english =
      Repeat("The lamp went out, and for a moment the whole coast held its breath. ", 15);
  const std::string russian = Repeat("Лампа погасла, и на мгновение всё побережье затаило дыхание. ", 17);
  const std::string japanese = Repeat("灯りが消え、海岸は一瞬、息を止めた。", 30);
  const TextStyle style{.size = 30, .maxWidth = 660};
  const auto shape = [&](const std::string& text) {
    return [&, marked = ParseMarkup(text)] { LayOutText(*screen.font, marked, style); };
  };
  Measure("page of English, 1,000 letters, laid out", 200, shape(english));
  Measure("page of Russian, 1,000 letters, laid out", 200, shape(russian));
  Measure("page of Japanese, 500 characters, laid out", 200, shape(japanese));

  auto& text = static_cast<Ui::Text&>(screen.canvas.Root().Add(std::make_shared<Ui::Text>()));
  text.SetText(english);
  const auto draw = [&] { screen.Draw(); };
  Measure("page at rest, one frame drawn", 100, draw);
  const std::string line = english.substr(0, 200);
  std::size_t shown = 0;
  Measure("line of 200 letters that types, one frame", 199, [&] {
    ++shown;
    text.SetText(line.substr(0, shown) + "<color=#00000000>" + line.substr(shown) + "</color>");
    draw();
  });
  text.SetText("");
  Measure("empty canvas, one frame", 100, draw);
  Ui::Element& veil = screen.canvas.Root().Add(std::make_shared<Ui::Element>());
  veil.SetWidth(Ui::Length::Fill());
  veil.SetHeight(Ui::Length::Fill());
  veil.background.fill = {0, 0, 0, 0.5f};
  Measure("veil over the whole screen, one frame", 100, draw);
}
