#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "nodes/DragonbonesNode.h"

namespace Plotvane::Scene2DNodes {

/// Uses tags to select what the slots of a `DragonbonesNode` in the same object show, whenever the object is
/// built or updated.
///
/// A tag has a key and values. It applies to all slots whose names begin with the key. Each of them shows its
/// first display whose name contains one of the values, or nothing if there is none. For example, the tag
/// "eyes" with the value "blue" makes the slot "eyes_left" show its display "eyes_left_blue".
class DragonbonesTagsNode : public Node {
 public:
  struct Description : NodeDescription {
    /// Id of the `DragonbonesNode` to which the tags apply. Without a value, they apply to the first one in
    /// the object.
    std::optional<std::string> dragonbonesID;
    /// Tags as text, in the format that `Parse` reads.
    std::string tags;
    /// Names of slots that the node doesn't change.
    std::vector<std::string> ignoreSlots;

    using Base = NodeDescription;
    static constexpr auto Fields =
        Members(Field{"dragonbonesID", &Description::dragonbonesID}, Field{"tags", &Description::tags},
                Field{"ignoreSlots", &Description::ignoreSlots});
  };

  struct Tag {
    std::string key;
    std::vector<std::string> values;
  };
  /// Parses comma-separated values. A key and a colon precede the first value of a tag:
  /// "hair:long,short,eyes:blue" gives the tags "hair" (long, short) and "eyes" (blue). Values before the
  /// first key get the key "tag".
  static std::vector<Tag> Parse(std::string_view text);

  static void Register(NodeRegistry& registry);

  explicit DragonbonesTagsNode(const Description& description);

  void SetActive(bool value) override;

 private:
  DragonbonesNode* FindTaggedCharacter() const;
  /// Returns null if no tag applies to the slot.
  const Tag* FindTagForSlot(const std::string& slotName) const;

  std::optional<std::string> dragonbonesID;
  std::vector<Tag> tags;
  std::vector<std::string> ignoreSlots;
};

}  // namespace Plotvane::Scene2DNodes
