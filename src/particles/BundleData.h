#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/Fields.h"
#include "particles/Easing.h"

namespace Plotvane::Particles {

/// A bundle file: particle effects as an artist has drawn them up. Emitters give off particles, sequences
/// start emitters one after another, and both can be started by others. Files hold more, which only serves
/// editing.
///
/// Times are in seconds, angles in radians from +x towards +y, places and distances in pixels of the atlas.
/// Speeds and other rates count for a sixtieth of a second. A value that has a smallest and a largest is
/// drawn anew for each particle.
struct BundleData {
  /// Something that is started by something else.
  struct Spawn {
    enum class Kind : std::int32_t { Emitter, Sequence };

    Kind type = Kind::Emitter;
    std::int32_t id = 0;
    /// Whether it turns with whatever started it.
    bool adoptRotation = false;

    static constexpr auto Fields() {
      return Members(Field{"type", &Spawn::type}, Field{"id", &Spawn::id},
                     Field{"adoptRotation", &Spawn::adoptRotation});
    }
  };

  /// What happens at the turns of a particle's life.
  struct Spawns {
    std::vector<Spawn> onStart, onHalfway, onBounce, onComplete;

    static constexpr auto Fields() {
      return Members(Field{"onStart", &Spawns::onStart}, Field{"onHalfway", &Spawns::onHalfway},
                     Field{"onBounce", &Spawns::onBounce}, Field{"onComplete", &Spawns::onComplete});
    }
  };

  /// Where particles start.
  enum class Shape { None, Box, Circle, Ring };

  struct Params {
    float radius = 0;
    /// Whether particles set out away from the middle, not the way the emitter is turned.
    bool radial = false;
    /// The part of a circle or ring that is used.
    float angle = 0;
    /// Whether a burst is spread evenly over a ring.
    bool uniform = false;
    /// Of a box.
    float width = 0, height = 0;

    static constexpr auto Fields() {
      return Members(Field{"radius", &Params::radius}, Field{"radial", &Params::radial},
                     Field{"angle", &Params::angle}, Field{"uniform", &Params::uniform},
                     Field{"width", &Params::width}, Field{"height", &Params::height});
    }
  };

  struct Core {
    Shape type = Shape::None;
    Params params;

    static constexpr auto Fields() {
      return Members(Field{"type", &Core::type}, Field{"params", &Core::params});
    }
  };

  struct ComponentParams {
    /// How long each picture of a sequence is shown. Drawn once for all particles of a running emitter.
    float animationSpeedMin = 0, animationSpeedMax = 0;
    /// The point of the picture that lies on the particle, added to the picture's own.
    float anchorX = 0, anchorY = 0;
    bool loop = false;

    static constexpr auto Fields() {
      return Members(Field{"animationSpeedMin", &ComponentParams::animationSpeedMin},
                     Field{"animationSpeedMax", &ComponentParams::animationSpeedMax},
                     Field{"anchorX", &ComponentParams::anchorX}, Field{"anchorY", &ComponentParams::anchorY},
                     Field{"loop", &ComponentParams::loop});
    }
  };

  enum class ComponentType : std::int32_t { Sprite, AnimatedSprite };

  /// The particles of one emitter.
  struct Settings {
    ComponentType componentType = ComponentType::Sprite;
    /// The name of an atlas frame, or what the names of a sequence's frames have between "mc_" and "_".
    std::string componentID;
    ComponentParams componentParams;

    float durationMin = 0, durationMax = 0;

    bool useMotion = false;
    /// Without gravity.
    float distanceMin = 0, distanceMax = 0;
    Easing distanceEase;
    /// With gravity.
    float moveSpeedMin = 0, moveSpeedMax = 0;
    /// How much of its speed a particle keeps upwards, and loses sideways, when it meets the floor.
    float bounceFacMin = 0, bounceFacMax = 0, frictionMin = 0, frictionMax = 0;
    bool stopOnBounce = false;
    /// Whether it points where it flies.
    bool align = false;

    bool useRotation = false;
    float rotationSpeedMin = 0, rotationSpeedMax = 0;
    bool randomRotationDirection = false, randomStartRotation = false;

    /// 0 covers what lies behind, anything else adds light to it.
    std::int32_t blendMode = 0;

    bool useAlpha = false;
    bool fadeIn = false;
    /// A part of the life.
    float fadeInDurationFac = 0;
    Easing fadeInEase = Easing::FromName("easeInSine");
    float alphaStartMin = 0, alphaStartMax = 0, alphaEndMin = 0, alphaEndMax = 0;
    Easing alphaEase;

    /// 0xRRGGBB.
    bool useTint = false;
    std::uint32_t tintStart = 0, tintEnd = 0;
    Easing tintEase;

    bool useScale = false;
    bool scaleIn = false;
    /// A part of the life.
    float scaleInDurationFac = 0;
    Easing scaleInEase = Easing::FromName("easeInSine");
    /// One scale for both directions.
    bool uniformScale = false;
    float scaleStartMin = 0, scaleStartMax = 0, scaleEndMin = 0, scaleEndMax = 0;
    Easing scaleEase;
    float scaleXStartMin = 0, scaleXStartMax = 0, scaleXEndMin = 0, scaleXEndMax = 0;
    Easing scaleXEase;
    float scaleYStartMin = 0, scaleYStartMax = 0, scaleYEndMin = 0, scaleYEndMax = 0;
    Easing scaleYEase;

    /// Start with the particle, go with it and end with it.
    bool useChilds = false;
    std::vector<Spawn> childs;
    bool useSpawns = false;
    Spawns spawn;

    static constexpr auto Fields() {
      return Members(
          Field{"componentType", &Settings::componentType}, Field{"componentID", &Settings::componentID},
          Field{"componentParams", &Settings::componentParams}, Field{"durationMin", &Settings::durationMin},
          Field{"durationMax", &Settings::durationMax}, Field{"useMotion", &Settings::useMotion},
          Field{"distanceMin", &Settings::distanceMin}, Field{"distanceMax", &Settings::distanceMax},
          Field{"distanceEase", &Settings::distanceEase}, Field{"moveSpeedMin", &Settings::moveSpeedMin},
          Field{"moveSpeedMax", &Settings::moveSpeedMax}, Field{"bounceFacMin", &Settings::bounceFacMin},
          Field{"bounceFacMax", &Settings::bounceFacMax}, Field{"frictionMin", &Settings::frictionMin},
          Field{"frictionMax", &Settings::frictionMax}, Field{"stopOnBounce", &Settings::stopOnBounce},
          Field{"align", &Settings::align}, Field{"useRotation", &Settings::useRotation},
          Field{"rotationSpeedMin", &Settings::rotationSpeedMin},
          Field{"rotationSpeedMax", &Settings::rotationSpeedMax},
          Field{"randomRotationDirection", &Settings::randomRotationDirection},
          Field{"randomStartRotation", &Settings::randomStartRotation},
          Field{"blendMode", &Settings::blendMode}, Field{"useAlpha", &Settings::useAlpha},
          Field{"fadeIn", &Settings::fadeIn}, Field{"fadeInDurationFac", &Settings::fadeInDurationFac},
          Field{"fadeInEase", &Settings::fadeInEase}, Field{"alphaStartMin", &Settings::alphaStartMin},
          Field{"alphaStartMax", &Settings::alphaStartMax}, Field{"alphaEndMin", &Settings::alphaEndMin},
          Field{"alphaEndMax", &Settings::alphaEndMax}, Field{"alphaEase", &Settings::alphaEase},
          Field{"useTint", &Settings::useTint}, Field{"tintStart", &Settings::tintStart},
          Field{"tintEnd", &Settings::tintEnd}, Field{"tintEase", &Settings::tintEase},
          Field{"useScale", &Settings::useScale}, Field{"scaleIn", &Settings::scaleIn},
          Field{"scaleInDurationFac", &Settings::scaleInDurationFac},
          Field{"scaleInEase", &Settings::scaleInEase}, Field{"uniformScale", &Settings::uniformScale},
          Field{"scaleStartMin", &Settings::scaleStartMin}, Field{"scaleStartMax", &Settings::scaleStartMax},
          Field{"scaleEndMin", &Settings::scaleEndMin}, Field{"scaleEndMax", &Settings::scaleEndMax},
          Field{"scaleEase", &Settings::scaleEase}, Field{"scaleXStartMin", &Settings::scaleXStartMin},
          Field{"scaleXStartMax", &Settings::scaleXStartMax}, Field{"scaleXEndMin", &Settings::scaleXEndMin},
          Field{"scaleXEndMax", &Settings::scaleXEndMax}, Field{"scaleXEase", &Settings::scaleXEase},
          Field{"scaleYStartMin", &Settings::scaleYStartMin},
          Field{"scaleYStartMax", &Settings::scaleYStartMax}, Field{"scaleYEndMin", &Settings::scaleYEndMin},
          Field{"scaleYEndMax", &Settings::scaleYEndMax}, Field{"scaleYEase", &Settings::scaleYEase},
          Field{"useChilds", &Settings::useChilds}, Field{"childs", &Settings::childs},
          Field{"useSpawns", &Settings::useSpawns}, Field{"spawn", &Settings::spawn});
    }
  };

  struct Emitter {
    std::int32_t id = 0;
    std::string name;
    Core core;
    /// Between two bursts.
    float spawnFrequencyMin = 0, spawnFrequencyMax = 0;
    /// Particles of a burst; the largest number itself never comes, unless both are equal.
    std::int32_t spawnCountMin = 0, spawnCountMax = 0;
    /// Next to nothing for a single burst.
    float duration = 0;
    bool infinite = false;
    bool useGravity = false;
    float gravity = 0;
    /// Particles bounce off a floor that lies above 0.
    bool useFloor = false;
    float floorY = 0;
    float rotation = 0, autoRotation = 0;
    Settings particleSettings;
    /// Start with the emitter and go with it.
    std::vector<Spawn> childs;

    static constexpr auto Fields() {
      return Members(
          Field{"id", &Emitter::id}, Field{"name", &Emitter::name}, Field{"core", &Emitter::core},
          Field{"spawnFrequencyMin", &Emitter::spawnFrequencyMin},
          Field{"spawnFrequencyMax", &Emitter::spawnFrequencyMax},
          Field{"spawnCountMin", &Emitter::spawnCountMin}, Field{"spawnCountMax", &Emitter::spawnCountMax},
          Field{"duration", &Emitter::duration}, Field{"infinite", &Emitter::infinite},
          Field{"useGravity", &Emitter::useGravity}, Field{"gravity", &Emitter::gravity},
          Field{"useFloor", &Emitter::useFloor}, Field{"floorY", &Emitter::floorY},
          Field{"rotation", &Emitter::rotation}, Field{"autoRotation", &Emitter::autoRotation},
          Field{"particleSettings", &Emitter::particleSettings}, Field{"childs", &Emitter::childs});
    }
  };

  struct EffectSettings {
    enum class Kind : std::int32_t { Emitter = 2 };

    /// Others only take their time.
    Kind componentType{};
    /// An emitter's id.
    std::string componentId;
    float delay = 0;
    float rotationMin = 0, rotationMax = 0;

    static constexpr auto Fields() {
      return Members(Field{"componentType", &EffectSettings::componentType},
                     Field{"componentId", &EffectSettings::componentId},
                     Field{"delay", &EffectSettings::delay},
                     Field{"rotationMin", &EffectSettings::rotationMin},
                     Field{"rotationMax", &EffectSettings::rotationMax});
    }
  };

  struct Sequence {
    std::int32_t id = 0;
    /// Comes before that of each entry.
    float delay = 0;
    std::vector<EffectSettings> effects;

    static constexpr auto Fields() {
      return Members(Field{"id", &Sequence::id}, Field{"delay", &Sequence::delay},
                     Field{"effects", &Sequence::effects});
    }
  };

  std::vector<Emitter> emitters;
  std::vector<Sequence> sequences;

  static constexpr auto Fields() {
    return Members(Field{"emitters", &BundleData::emitters}, Field{"sequences", &BundleData::sequences});
  }
};

constexpr auto NamesOf(BundleData::Shape) {
  return std::to_array<std::string_view>({"", "box", "circle", "ring"});
}

}  // namespace Plotvane::Particles
