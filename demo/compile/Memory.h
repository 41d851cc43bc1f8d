#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>

#include "story/SaveData.h"

namespace Plotvane::Compile {

/// What a chapter may know: the names below which `do` remembers something, with what it may be.
class Memory {
 public:
  /// "lamp" for "lamp=1".
  static std::string_view NameIn(std::string_view assignment);

  void Note(std::string_view assignment);
  void Add(const Memory& other);
  bool Has(std::string_view name) const { return names.contains(name); }
  /// A mistake when `name` never has that value.
  void Check(const std::string& name, const std::string& value) const;

 private:
  struct Values {
    std::set<std::string> known;
    /// It may be anything else, too.
    bool isCalculated = false;
  };
  /// Readers give themselves a name.
  std::map<std::string, Values, std::less<>> names{{SaveData::NickNameVariable, {{}, true}}};
};

}  // namespace Plotvane::Compile
