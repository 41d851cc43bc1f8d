#include "particles/Easing.h"

#include "base/Curves.h"

namespace Plotvane::Particles {
namespace {

using namespace Curves;

/// Makes a curve start at exactly 0 and end at exactly 1.
template <Curve EaseIn>
float WithExactEnds(float t) {
  if (t <= 0) return 0;
  if (t >= 1) return 1;
  return EaseIn(t);
}

struct NamedFamily {
  std::string_view name;
  Family family;
};

constexpr NamedFamily Families[] = {
    {"Quad", FamilyOf<Polynomial<2>>},
    {"Cubic", FamilyOf<Polynomial<3>>},
    {"Quart", FamilyOf<Polynomial<4>>},
    {"Quint", FamilyOf<Polynomial<5>>},
    {"Sine", FamilyOf<Sine>},
    {"Expo", FamilyOf<WithExactEnds<Expo>>},
    {"Circ", FamilyOf<Circ>},
    {"Elastic", FamilyOf<WithExactEnds<Elastic<30>>, WithExactEnds<Elastic<45>>>},
    {"Back", FamilyOf<Back, BackForInOut>},
    {"Bounce", FamilyOf<Bounce>},
};

}  // namespace

Easing Easing::FromName(std::string_view name) {
  for (const auto& [familyName, family] : Families) {
    if (!name.ends_with(familyName)) continue;
    const std::string_view direction = name.substr(0, name.size() - familyName.size());
    if (direction == "easeIn") return {family.in};
    if (direction == "easeOut") return {family.out};
    if (direction == "easeInOut") return {family.inOut};
  }
  return {};
}

}  // namespace Plotvane::Particles
