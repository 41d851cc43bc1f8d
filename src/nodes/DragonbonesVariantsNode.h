#pragma once

#include <string>
#include <vector>

#include "base/OrderedMap.h"
#include "nodes/DragonbonesNode.h"

namespace Plotvane::Scene2DNodes {

/// Dresses a character of the same object and lets it play as the object's variables say.
class DragonbonesVariantsNode : public Node {
 public:
  struct Condition {
    /// Holds when the variable has none of the values, or isn't there.
    bool negative = false;
    /// Of the variable.
    std::string name;
    std::vector<std::string> values;

    bool Check(const ObjectVariables& variables) const;

    static constexpr auto Fields() {
      return Members(Field{"negative", &Condition::negative}, Field{"name", &Condition::name},
                     Field{"values", &Condition::values});
    }
  };

  struct Conditions {
    std::vector<Condition> conditions;

    /// Whether all of them hold.
    bool Check(const ObjectVariables& variables) const;

    static constexpr auto Fields() { return Members(Field{"conditions", &Conditions::conditions}); }
  };

  /// What to choose from: the first entry whose conditions hold counts.
  using Choices = OrderedMap<std::string, Conditions>;

  struct Description : NodeDescription {
    /// The id of the character.
    std::string dragonbonesID;
    /// For each slot named here, what it may show. When nothing fits, it shows nothing.
    OrderedMap<std::string, Choices> slots;
    /// When none fits, the character goes on as it is.
    Choices animations;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"dragonbonesID", &Description::dragonbonesID}, Field{"slots", &Description::slots},
                     Field{"animations", &Description::animations});
    }
  };

  static void Register(NodeRegistry& registry);

  explicit DragonbonesVariantsNode(const Description& description) : description(description) {}

  void SetVariables(const ObjectVariables& variables) override;

 private:
  Description description;
};

}  // namespace Plotvane::Scene2DNodes
