#pragma once

#include <string>

#include <gmock/gmock.h>

#include "base/JsonRecords.h"
#include "particles/ParticleEffect.h"

namespace Plotvane::Particles::Testing {

/// An atlas with one frame called "dot".
inline const char* const DotAtlas = R"({
  "frames": {
    "dot": {"frame": {"x": 0, "y": 0, "w": 4, "h": 4}, "spriteSourceSize": {"w": 4, "h": 4},
            "pivot": {"x": 0.5, "y": 0.5}}
  },
  "meta": {"image": "small.png"}
})";

/// Returns the particle settings of an emitter as JSON. By default, its particles are dots that live for ten
/// seconds. `more`: further settings, which replace the defaults.
inline std::string ParticleSettings(const std::string& more = "") {
  return R"("particleSettings": {"componentID": "dot", "componentParams": {"anchorX": 0.5, "anchorY": 0.5},
            "durationMin": 10, "durationMax": 10)" +
         (more.empty() ? "" : ", " + more) + "}";
}

/// A bundle and an effect that runs its first emitter. The emitters and sequences are JSON objects, separated
/// by commas.
struct TestEffect {
  explicit TestEffect(const std::string& emitters, const std::string& sequences = "",
                      const std::string& atlas = DotAtlas, TexturePtr texture = nullptr)
      : bundle(
            ParseRecord<BundleData>("{\"emitters\": [" + emitters + "], \"sequences\": [" + sequences + "]}"),
            ParseRecord<AtlasData>(atlas), std::move(texture)) {}

  template <class Record>
  static Record ParseRecord(const std::string& json) {
    auto record = ReadJson<Record>(json);
    EXPECT_TRUE(record) << json;
    return std::move(record).value_or(Record());
  }

  /// Updates the effect once per frame and returns its particles.
  const std::vector<Particle>& RunFrames(std::initializer_list<float> frameSeconds) {
    for (const float seconds : frameSeconds) effect.Update(seconds);
    return effect.particles;
  }

  ParticleBundle bundle;
  Random random{1};
  ParticleEffect effect{bundle, bundle.emitters.at(0), random};
};

}  // namespace Plotvane::Particles::Testing
