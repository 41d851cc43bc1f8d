#include "skeletons/dragonbones/Frames.h"

#include <algorithm>

namespace Plotvane::Skeletons::Dragonbones {
namespace {

/// The curve of a file: its inner points alone, two for each stretch and the knots between them.
std::vector<Stretch> ReadCurve(const std::vector<float>& numbers) {
  Expect(numbers.size() >= 4 && (numbers.size() - 4) % 6 == 0, "a curve has too few or too many points");
  std::vector<Stretch> stretches;
  Vec2 start;
  for (std::size_t i = 0; i < numbers.size(); i += 6) {
    const auto point = [&](std::size_t offset) { return Vec2{numbers[i + offset], numbers[i + offset + 1]}; };
    const bool isLast = i + 4 == numbers.size();
    Vec2 end = isLast ? Vec2{1, 1} : point(4);
    end.x = std::clamp(end.x, start.x, 1.0F);
    stretches.push_back({start, point(0), point(2), end});
    start = end;
  }
  return stretches;
}

/// The strength tells the kind of easing too: up to -1 it starts slowly, up to 1 it ends slowly, and beyond,
/// up to 2, it does both.
Stretch EasingOf(float strength) {
  constexpr float third = 1 / 3.0F;
  Vec2 leaving{third, third}, arriving{2 * third, 2 * third};
  const auto bend = [&](Vec2 fullLeaving, Vec2 fullArriving, float share) {
    leaving = leaving + (fullLeaving - leaving) * share;
    arriving = arriving + (fullArriving - arriving) * share;
  };
  if (strength < 0) {
    bend({third, 0}, {2 * third, third}, std::min(-strength, 1.0F));
  } else if (strength <= 1) {
    bend({third, 2 * third}, {2 * third, 1}, strength);
  } else {
    bend({0.36F, 0}, {0.64F, 1}, std::min(strength - 1, 1.0F));
  }
  return {{0, 0}, leaving, arriving, {1, 1}};
}

}  // namespace

std::vector<Frame> ReadFrames(const Json& list, float rate) {
  std::vector<Frame> frames;
  // Counted in frames, so that long animations don't drift.
  double start = 0;
  for (const Json& data : list) {
    const float length = Number(data, "duration", 1);
    Expect(length >= 0, "a frame has no proper duration");
    Frame& frame = frames.emplace_back();
    frame.data = &data;
    frame.time = static_cast<float>(start / rate);
    frame.duration = length / rate;
    start += length;
    if (length == 0) continue;
    const Json* easing = Find(data, "tweenEasing");
    // An empty one counts as none: exporters leave such lists behind.
    if (const std::vector<float> curve = Numbers(data, "curve"); !curve.empty()) {
      frame.ease = Ease::Curve;
      frame.stretches = ReadCurve(curve);
    } else if (easing && ToNumber(*easing) == 0) {
      frame.ease = Ease::Linear;
    } else if (easing) {
      frame.ease = Ease::Curve;
      frame.stretches = {EasingOf(ToNumber(*easing))};
    }
  }
  return frames;
}

void ForEachKey(const Frame& frame, const std::function<void(const Key& key, float from, float to)>& add) {
  if (frame.ease != Ease::Curve) return add({.time = frame.time, .ease = frame.ease}, 0, 1);
  const auto inTime = [&](Vec2 point) { return Vec2{frame.time + point.x * frame.duration, point.y}; };
  for (const Stretch& stretch : frame.stretches) {
    const Key key{inTime(stretch.start).x, 0, Ease::Curve, inTime(stretch.control1),
                  inTime(stretch.control2)};
    add(key, stretch.start.y, stretch.end.y);
  }
}

std::vector<Key> MakeKeys(const std::vector<Frame>& frames, const std::vector<float>& values) {
  std::vector<Key> keys;
  for (std::size_t i = 0; i < frames.size(); ++i) {
    const bool isLast = i + 1 == frames.size();
    const float start = values[i], change = isLast ? 0 : values[i + 1] - start;
    if (change == 0) {
      keys.push_back({.time = frames[i].time, .value = start, .ease = Ease::Hold});
      continue;
    }
    ForEachKey(frames[i], [&](Key key, float from, float) {
      key.value = start + change * from;
      key.control1.y = start + change * key.control1.y;
      key.control2.y = start + change * key.control2.y;
      keys.push_back(key);
    });
  }
  return keys;
}

}  // namespace Plotvane::Skeletons::Dragonbones
