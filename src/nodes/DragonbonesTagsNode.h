#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "nodes/DragonbonesNode.h"

namespace Plotvane::Scene2DNodes {

/// Dresses a character of the same object by tags, whenever the object is built. A tag names the beginning of
/// slots and parts of the names of what they are to show.
class DragonbonesTagsNode : public Node {
 public:
  struct Description : NodeDescription {
    /// The id of the character; without one, the first character of the object.
    std::optional<std::string> dragonbonesID;
    /// "hair:long,short,eyes:blue". What comes before the first key belongs to the key "tag".
    std::string tags;
    /// Slots that are left alone.
    std::vector<std::string> ignoreSlots;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"dragonbonesID", &Description::dragonbonesID}, Field{"tags", &Description::tags},
                     Field{"ignoreSlots", &Description::ignoreSlots});
    }
  };

  /// What slots whose names begin with the key may show.
  struct Tag {
    std::string key;
    std::vector<std::string> values;
  };
  static std::vector<Tag> Parse(std::string_view tags);

  static void Register(NodeRegistry& registry);

  explicit DragonbonesTagsNode(const Description& description);

  void SetActive(bool value) override;

 private:
  DragonbonesNode* FindTarget() const;

  std::optional<std::string> target;
  std::vector<Tag> tags;
  std::vector<std::string> ignoreSlots;
};

}  // namespace Plotvane::Scene2DNodes
