#include "particles/SequenceEffect.h"

#include <charconv>
#include <optional>
#include <string_view>

#include "particles/ParticleEffect.h"

namespace Plotvane::Particles {
namespace {

std::optional<int> ReadNumber(std::string_view text) {
  constexpr std::string_view blanks = " \t\r\n\v\f";
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  text = text.substr(0, text.find_last_not_of(blanks) + 1);
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  int number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return number;
}

}  // namespace

void SequenceEffect::Update(float seconds, ParticleEffect& effect) {
  if (finished) return;
  time += seconds;
  const BundleData::EffectSettings& entry = sequence.effects[next];
  if (time < sequence.delay + entry.delay) return;
  // One in each update, even when more are due.
  Start(entry, effect);
  finished = ++next == sequence.effects.size();
}

void SequenceEffect::Start(const BundleData::EffectSettings& entry, ParticleEffect& effect) const {
  if (entry.componentType != BundleData::EffectSettings::Kind::Emitter) return;
  const std::optional<int> id = ReadNumber(entry.componentId);
  if (!id) return;
  const auto emitter = effect.Spawn({BundleData::Spawn::Kind::Emitter, *id}, position, rotation);
  if (emitter) emitter->rotation = rotation + effect.random.Between(entry.rotationMin, entry.rotationMax);
}

}  // namespace Plotvane::Particles
