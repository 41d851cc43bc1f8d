#include "ui/minigames/Reel.h"

#include <algorithm>
#include <cmath>

#include "platform/ui/ElementPainter.h"

namespace Plotvane {
namespace {

// By the width of the reel.
constexpr float SymbolDistance = 0.8f, SymbolWidth = 0.7f;
/// By the distance between symbols: so near to the middle one counts as being there.
constexpr float MiddleReach = 0.3f;
/// By the distance between symbols, in one frame: what moves faster is seen as a streak.
constexpr float StreakStart = 0.05f;
constexpr int StreakCopies = 6;

float Fraction(float turns) {
  return std::clamp(turns - std::floor(turns), 0.0f, 1.0f);
}

}  // namespace

void Reel::Spin(float turnsPerSecond) {
  target = -1;
  speed = turnsPerSecond;
}

void Reel::RollTo(int symbol, std::function<void()> onSet) {
  speed = 0;
  target = symbol;
  const float end = static_cast<float>(symbol) / static_cast<float>(symbols.size());
  const auto then = [this](float seconds, Easing easing, CommandTimeline::LerpCallback step) {
    timeline.AddLerp("", timeline.GetEndSeconds(), seconds, easing, std::move(step));
  };
  timeline.Reset();
  then(1, Easing::ElasticOut, [this, end](float k) { position = Fraction((end + 1) * k); });
  then(0.2f, Easing::QuadIn, [this](float k) { boost = 1 + 0.1f * k; });
  timeline.AddEvent("", timeline.GetEndSeconds(), [onSet = std::move(onSet)](float) { onSet(); });
  then(0.4f, Easing::QuadOut, [this](float k) { boost = 1 + 0.1f * (1 - k); });
}

void Reel::Reset() {
  timeline.Reset();
  position = speed = moved = 0;
  target = -1;
  boost = 1;
}

void Reel::Tick(float seconds) {
  const float before = position;
  timeline.Tick(seconds);
  position = Fraction(position + speed * seconds);
  moved = position - before;
  moved -= std::round(moved);
}

void Reel::Paint(Ui::ElementPainter& painter) const {
  painter.PushClip(Area());
  const float streak = moved * static_cast<float>(symbols.size());
  if (std::abs(streak) > StreakStart) {
    for (int i = 0; i < StreakCopies; ++i)
      DrawSymbols(painter, moved * static_cast<float>(i) / StreakCopies, 0.3f);
  } else {
    DrawSymbols(painter, 0, 1);
  }
  painter.PopClip();
}

void Reel::DrawSymbols(Ui::ElementPainter& painter, float shift, float opacity) const {
  const float width = Area().width, distance = SymbolDistance * width;
  const auto count = static_cast<float>(symbols.size());
  for (std::size_t i = 0; i < symbols.size(); ++i) {
    const float turns = Fraction(static_cast<float>(i) / count - position + shift + 0.5f) - 0.5f;
    const float y = turns * count * distance;
    if (std::abs(y) > (Area().height + width) / 2) continue;
    const float size = SymbolWidth * width * (std::abs(y) < MiddleReach * distance ? boost : 1);
    const float height =
        size * static_cast<float>(symbols[i]->Height()) / static_cast<float>(symbols[i]->Width());
    const Vec2 middle = Area().Center();
    painter.DrawTexture(symbols[i], {middle.x - size / 2, middle.y + y - height / 2, size, height},
                        {0, 0, 1, 1}, 0, {1, 1, 1, opacity});
  }
}

}  // namespace Plotvane
