#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/Fields.h"
#include "particles/Easing.h"

namespace Plotvane::Particles {

/// The content of a bundle file, which describes particle effects. Emitters create particles. Sequences start
/// several emitters one after another. Emitters and particles can start further emitters and sequences. The
/// files also contain data for their editor, which is ignored.
///
/// Times are in seconds. Angles are in radians, from the x axis towards the y axis. Positions and distances
/// are in pixels of the atlas. Speeds are per 1/60 second. Where a value has a minimum and a maximum, each
/// particle gets a random number between them.
struct BundleData {
  /// An emitter or a sequence that another emitter or a particle starts.
  struct Spawn {
    enum class Kind : std::int32_t { Emitter, Sequence };

    Kind type = Kind::Emitter;
    std::int32_t id = 0;
    /// Whether the parent's rotation is added to that of the new emitter or sequence.
    bool adoptRotation = false;

    static constexpr auto Fields = Members(Field{"type", &Spawn::type}, Field{"id", &Spawn::id},
                                           Field{"adoptRotation", &Spawn::adoptRotation});
  };

  /// The emitters and sequences that a particle starts at certain events: when it is created, at an age of
  /// half a second, when it bounces off the floor and when it dies.
  struct Spawns {
    std::vector<Spawn> onStart, onHalfway, onBounce, onComplete;

    static constexpr auto Fields =
        Members(Field{"onStart", &Spawns::onStart}, Field{"onHalfway", &Spawns::onHalfway},
                Field{"onBounce", &Spawns::onBounce}, Field{"onComplete", &Spawns::onComplete});
  };

  /// The shape of the area in which an emitter creates particles. With `None`, it creates them at a single
  /// point.
  enum class Shape { None, Box, Circle, Ring };

  struct Params {
    float radius = 0;
    /// Whether particles move away from the center instead of in the emitter's direction.
    bool radial = false;
    /// The angle of the sector of a circle or ring in which particles are created.
    float angle = 0;
    /// Whether the particles of a burst are distributed evenly over a ring.
    bool uniform = false;
    /// The size of the area if its shape is `Box`.
    float width = 0, height = 0;

    static constexpr auto Fields = Members(Field{"radius", &Params::radius}, Field{"radial", &Params::radial},
                                           Field{"angle", &Params::angle}, Field{"uniform", &Params::uniform},
                                           Field{"width", &Params::width}, Field{"height", &Params::height});
  };

  /// Shape and size of the area in which an emitter creates particles.
  struct Core {
    Shape type = Shape::None;
    Params params;

    static constexpr auto Fields = Members(Field{"type", &Core::type}, Field{"params", &Core::params});
  };

  struct ComponentParams {
    /// The duration of an animation frame, not a speed. All particles of a running emitter have the same
    /// frame duration.
    float animationSpeedMin = 0, animationSpeedMax = 0;
    /// Offset from the pivot that the atlas defines for the frame, as a fraction of the frame's size.
    float anchorX = 0, anchorY = 0;
    bool loop = false;

    static constexpr auto Fields =
        Members(Field{"animationSpeedMin", &ComponentParams::animationSpeedMin},
                Field{"animationSpeedMax", &ComponentParams::animationSpeedMax},
                Field{"anchorX", &ComponentParams::anchorX}, Field{"anchorY", &ComponentParams::anchorY},
                Field{"loop", &ComponentParams::loop});
  };

  enum class ComponentType : std::int32_t { Sprite, AnimatedSprite };

  /// The properties of an emitter's particles.
  struct Settings {
    ComponentType componentType = ComponentType::Sprite;
    /// For Sprite: the name of a frame in the atlas. For AnimatedSprite: the name of an animation, whose
    /// frames are called "mc_<name>_<number>".
    std::string componentID;
    ComponentParams componentParams;

    /// Lifetime of a particle.
    float durationMin = 0, durationMax = 0;

    bool useMotion = false;
    /// The distance that a particle covers during its lifetime. Only used without gravity.
    float distanceMin = 0, distanceMax = 0;
    Easing distanceEase;
    /// The initial speed. Only used with gravity.
    float moveSpeedMin = 0, moveSpeedMax = 0;
    /// When a particle bounces off the floor, its vertical speed is multiplied by the bounce factor, and its
    /// horizontal speed by 1 minus the friction.
    float bounceFacMin = 0, bounceFacMax = 0, frictionMin = 0, frictionMax = 0;
    bool stopOnBounce = false;
    /// Whether a particle with gravity points in its direction of movement.
    bool align = false;

    bool useRotation = false;
    float rotationSpeedMin = 0, rotationSpeedMax = 0;
    bool randomRotationDirection = false, randomStartRotation = false;

    /// 0 is normal blending, any other number is additive blending.
    std::int32_t blendMode = 0;

    bool useAlpha = false;
    bool fadeIn = false;
    /// The duration of the fade-in, as a fraction of the particle's lifetime.
    float fadeInDurationFac = 0;
    Easing fadeInEase = Easing::FromName("easeInSine");
    float alphaStartMin = 0, alphaStartMax = 0, alphaEndMin = 0, alphaEndMax = 0;
    Easing alphaEase;

    bool useTint = false;
    /// Colors in the format 0xRRGGBB.
    std::uint32_t tintStart = 0, tintEnd = 0;
    Easing tintEase;

    bool useScale = false;
    bool scaleIn = false;
    /// The time in which a new particle grows to its start scale, as a fraction of its lifetime.
    float scaleInDurationFac = 0;
    Easing scaleInEase = Easing::FromName("easeInSine");
    /// Whether width and height have the same scale.
    bool uniformScale = false;
    float scaleStartMin = 0, scaleStartMax = 0, scaleEndMin = 0, scaleEndMax = 0;
    Easing scaleEase;
    float scaleXStartMin = 0, scaleXStartMax = 0, scaleXEndMin = 0, scaleXEndMax = 0;
    Easing scaleXEase;
    float scaleYStartMin = 0, scaleYStartMax = 0, scaleYEndMin = 0, scaleYEndMax = 0;
    Easing scaleYEase;

    /// Whether the particle has children: emitters or sequences that start at the same time as the particle,
    /// move with it and end when it dies.
    bool useChilds = false;
    std::vector<Spawn> childs;
    bool useSpawns = false;
    Spawns spawn;

    static constexpr auto Fields = Members(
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
  };

  struct Emitter {
    std::int32_t id = 0;
    std::string name;
    Core core;
    /// The interval between bursts of particles, not their frequency.
    float spawnFrequencyMin = 0, spawnFrequencyMax = 0;
    /// Number of particles in a burst. The maximum is exclusive, unless it equals the minimum.
    std::int32_t spawnCountMin = 0, spawnCountMax = 0;
    /// How long the emitter runs. If this is below a millisecond, the emitter creates a single burst.
    float duration = 0;
    bool infinite = false;
    bool useGravity = false;
    float gravity = 0;
    /// Whether particles bounce off a floor at the height `floorY`. Ignored unless `floorY` is above 0.
    bool useFloor = false;
    float floorY = 0;
    float rotation = 0, autoRotation = 0;
    Settings particleSettings;
    /// Emitters and sequences that start at the same time as this emitter and move with it.
    std::vector<Spawn> childs;

    static constexpr auto Fields = Members(
        Field{"id", &Emitter::id}, Field{"name", &Emitter::name}, Field{"core", &Emitter::core},
        Field{"spawnFrequencyMin", &Emitter::spawnFrequencyMin},
        Field{"spawnFrequencyMax", &Emitter::spawnFrequencyMax},
        Field{"spawnCountMin", &Emitter::spawnCountMin}, Field{"spawnCountMax", &Emitter::spawnCountMax},
        Field{"duration", &Emitter::duration}, Field{"infinite", &Emitter::infinite},
        Field{"useGravity", &Emitter::useGravity}, Field{"gravity", &Emitter::gravity},
        Field{"useFloor", &Emitter::useFloor}, Field{"floorY", &Emitter::floorY},
        Field{"rotation", &Emitter::rotation}, Field{"autoRotation", &Emitter::autoRotation},
        Field{"particleSettings", &Emitter::particleSettings}, Field{"childs", &Emitter::childs});
  };

  /// One step of a `Sequence`.
  struct EffectSettings {
    enum class Kind : std::int32_t { Emitter = 2 };

    /// If this is `Emitter`, the step starts the emitter `componentId`. Steps of any other type only wait for
    /// their delay.
    Kind componentType{};
    /// The id of the emitter as a decimal number.
    std::string componentId;
    /// The step is due when this time and `Sequence::delay` have passed since the start of the sequence.
    float delay = 0;
    float rotationMin = 0, rotationMax = 0;

    static constexpr auto Fields =
        Members(Field{"componentType", &EffectSettings::componentType},
                Field{"componentId", &EffectSettings::componentId}, Field{"delay", &EffectSettings::delay},
                Field{"rotationMin", &EffectSettings::rotationMin},
                Field{"rotationMax", &EffectSettings::rotationMax});
  };

  struct Sequence {
    std::int32_t id = 0;
    /// Added to the delay of every step.
    float delay = 0;
    std::vector<EffectSettings> effects;

    static constexpr auto Fields = Members(Field{"id", &Sequence::id}, Field{"delay", &Sequence::delay},
                                           Field{"effects", &Sequence::effects});
  };

  std::vector<Emitter> emitters;
  std::vector<Sequence> sequences;

  static constexpr auto Fields =
      Members(Field{"emitters", &BundleData::emitters}, Field{"sequences", &BundleData::sequences});
};

constexpr auto NamesOf(BundleData::Shape) {
  return std::to_array<std::string_view>({"", "box", "circle", "ring"});
}

}  // namespace Plotvane::Particles
