#pragma once

#include <functional>
#include <vector>

#include "skeletons/JsonHelpers.h"
#include "skeletons/Keys.h"

namespace Plotvane::Skeletons::Dragonbones {

/// A piece of the way from one frame to the next: a cubic Bezier, both axes counted from 0 to 1.
struct Stretch {
  Vec2 start, control1, control2, end;
};

/// An entry of a list of frames, with its place in time.
struct Frame {
  const Json* data = nullptr;
  float time = 0, duration = 0;
  Ease ease = Ease::Hold;
  /// For a curve.
  std::vector<Stretch> stretches;
};

/// The frames of an animation's part; `rate` of them last a second.
std::vector<Frame> ReadFrames(const Json& frames, float rate);

/// Calls `add(key, from, to)` for what lies between a frame and the next one. `from` and `to` tell which part
/// of the change the key leads through, and the key's inner points hold parts of the change too.
void ForEachKey(const Frame& frame, const std::function<void(const Key& key, float from, float to)>& add);

/// The keys of one number that has these values in the frames.
std::vector<Key> MakeKeys(const std::vector<Frame>& frames, const std::vector<float>& values);

}  // namespace Plotvane::Skeletons::Dragonbones
