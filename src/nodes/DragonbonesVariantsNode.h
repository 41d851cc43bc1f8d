#pragma once

#include <string>
#include <vector>

#include "base/OrderedMap.h"
#include "nodes/DragonbonesNode.h"

namespace Plotvane::Scene2DNodes {

/// Depending on the object's variables, selects the animation and the slot displays of a `DragonbonesNode` in
/// the same object.
class DragonbonesVariantsNode : public Node {
 public:
  /// A condition that is met if a variable has one of the values.
  struct Condition {
    /// Negates the condition: it is then met if the variable has another value or isn't set.
    bool negative = false;
    /// Name of the object's variable that is checked.
    std::string name;
    std::vector<std::string> values;

    bool Check(const ObjectVariables& variables) const;

    static constexpr auto Fields =
        Members(Field{"negative", &Condition::negative}, Field{"name", &Condition::name},
                Field{"values", &Condition::values});
  };

  struct Conditions {
    std::vector<Condition> conditions;

    /// Whether all conditions are met.
    bool Check(const ObjectVariables& variables) const;

    static constexpr auto Fields = Members(Field{"conditions", &Conditions::conditions});
  };

  /// Maps the names of displays or animations to their conditions. The first entry whose conditions are met
  /// is selected.
  using Variants = OrderedMap<std::string, Conditions>;

  struct Description : NodeDescription {
    /// Id of the `DragonbonesNode` whose animation and slot displays this node selects.
    std::string dragonbonesID;
    /// The displays of each slot, by the slot's name. If no display's conditions are met, the slot is hidden.
    OrderedMap<std::string, Variants> slots;
    /// The animations that can be selected. If no animation's conditions are met, the current one continues.
    Variants animations;

    using Base = NodeDescription;
    static constexpr auto Fields =
        Members(Field{"dragonbonesID", &Description::dragonbonesID}, Field{"slots", &Description::slots},
                Field{"animations", &Description::animations});
  };

  static void Register(NodeRegistry& registry);

  explicit DragonbonesVariantsNode(const Description& description) : description(description) {}

  void SetVariables(const ObjectVariables& variables) override;

 private:
  Description description;
};

}  // namespace Plotvane::Scene2DNodes
