#pragma once

#include <string>

#include <gmock/gmock.h>

#include "base/JsonRecords.h"
#include "particles/ParticleEffect.h"

namespace Plotvane::Particles::Testing {

inline const char* const SmallAtlas = R"({
  "frames": {
    "dot": {"frame": {"x": 0, "y": 0, "w": 4, "h": 4}, "spriteSourceSize": {"w": 4, "h": 4},
            "pivot": {"x": 0.5, "y": 0.5}}
  },
  "meta": {"image": "small.png"}
})";

/// What particles of these tests have unless a test says otherwise: a dot that stays for ten seconds.
inline std::string Settings(const std::string& more = "") {
  return R"("particleSettings": {"componentID": "dot", "componentParams": {"anchorX": 0.5, "anchorY": 0.5},
            "durationMin": 10, "durationMax": 10)" +
         (more.empty() ? "" : ", " + more) + "}";
}

/// A bundle from the text of its emitters and sequences, and an effect that plays its first emitter.
struct PlayedBundle {
  explicit PlayedBundle(const std::string& emitters, const std::string& sequences = "",
                        const std::string& atlas = SmallAtlas, TexturePtr texture = nullptr)
      : bundle(Read<BundleData>("{\"emitters\": [" + emitters + "], \"sequences\": [" + sequences + "]}"),
               Read<AtlasData>(atlas), std::move(texture)) {}

  template <class Record>
  static Record Read(const std::string& text) {
    auto record = ReadJson<Record>(text);
    EXPECT_TRUE(record) << text;
    return std::move(record).value_or(Record());
  }

  const std::vector<Particle>& After(std::initializer_list<float> frames) {
    for (const float seconds : frames) effect.Update(seconds);
    return effect.particles;
  }

  ParticleBundle bundle;
  Random random{1};
  ParticleEffect effect{bundle, bundle.emitters.at(0), random};
};

}  // namespace Plotvane::Particles::Testing
