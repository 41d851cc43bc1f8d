#include "particles/Easing.h"

#include "base/Curves.h"

namespace Plotvane::Particles {
namespace {

using namespace Curves;

/// Begins at 0 itself and ends at 1.
template <Curve Start>
float Exact(float t) {
  return t <= 0 ? 0 : t >= 1 ? 1 : Start(t);
}

struct Named {
  std::string_view name;
  Family family;
};

constexpr Named Families[] = {
    {"Quad", FamilyOf<Polynomial<2>>},
    {"Cubic", FamilyOf<Polynomial<3>>},
    {"Quart", FamilyOf<Polynomial<4>>},
    {"Quint", FamilyOf<Polynomial<5>>},
    {"Sine", FamilyOf<Sine>},
    {"Expo", FamilyOf<Exact<Expo>>},
    {"Circ", FamilyOf<Circ>},
    {"Elastic", FamilyOf<Exact<Elastic<30>>, Exact<Elastic<45>>>},
    {"Back", FamilyOf<Back, BackForInOut>},
    {"Bounce", FamilyOf<Bounce>},
};

}  // namespace

Easing Easing::FromName(std::string_view name) {
  for (const auto& [familyName, family] : Families) {
    if (!name.ends_with(familyName)) continue;
    const std::string_view way = name.substr(0, name.size() - familyName.size());
    if (way == "easeIn") return {family.in};
    if (way == "easeOut") return {family.out};
    if (way == "easeInOut") return {family.inOut};
  }
  return {};
}

}  // namespace Plotvane::Particles
