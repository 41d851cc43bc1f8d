#include "skeletons/dragonbones/ArmatureFile.h"

#include <algorithm>
#include <map>
#include <set>

#include "skeletons/dragonbones/ArmatureReader.h"

namespace Plotvane::Skeletons::Dragonbones {
namespace {

/// Counts the armatures that an armature consists of, and finds those that would hold themselves.
class PartCounter {
 public:
  explicit PartCounter(const ArmatureFile& file) : file(file) {}

  /// Throws a FileFault for one that can't be unfolded; others can be counted all the same.
  void Check(const ArmatureModel& armature) {
    for (const ArmatureModel* unfinished : way) counts.erase(unfinished);
    way.clear();
    Count(armature);
  }

 private:
  std::size_t Count(const ArmatureModel& armature, int depth = 0) {
    Expect(depth < 32, "armatures hold one another too deeply");
    const auto [known, isNew] = counts.try_emplace(&armature, onTheWay);
    if (!isNew) {
      Expect(known->second != onTheWay, "armature \"" + armature.name + "\" holds itself");
      return known->second;
    }
    way.push_back(&armature);
    std::size_t count = 1;
    for (const auto& displays : armature.displays) {
      for (const Display& display : displays) {
        const auto part = display.kind == Display::Kind::Armature ? file.Find(display.source) : nullptr;
        if (part) count += Count(*part, depth + 1);
        Expect(count <= most, "armature \"" + armature.name + "\" has too many parts");
      }
    }
    way.pop_back();
    return counts[&armature] = count;
  }

  static constexpr std::size_t onTheWay = 0, most = 1'000;
  const ArmatureFile& file;
  std::map<const ArmatureModel*, std::size_t> counts;
  std::vector<const ArmatureModel*> way;
};

}  // namespace

std::shared_ptr<const ArmatureModel> ArmatureFile::Find(std::string_view name) const {
  const auto found =
      std::ranges::find_if(armatures, [&](const auto& armature) { return armature->name == name; });
  return found == armatures.end() ? nullptr : *found;
}

std::shared_ptr<const ArmatureFile> ArmatureFile::Read(std::string_view text, std::string& error) {
  // One character that can't be relied on must not cost the others.
  const auto isSound = [&](const std::string& name, const auto& check) {
    try {
      check();
      return true;
    } catch (const std::exception& failure) {
      error += (error.empty() ? "armature \"" : "; armature \"") + name + "\": " + failure.what();
      return false;
    }
  };
  try {
    const Json json = Json::parse(text);
    Expect(json.is_object(), "the file holds no object");
    const auto file = std::make_shared<ArmatureFile>();
    const float rate = Number(json, "frameRate", 24);
    const Json& all = List(json, "armature");
    for (const Json& source : all) {
      isSound(Text(source, "name"), [&] {
        file->armatures.push_back(ArmatureReader(source, rate).Read());
        if (&source == &all.front()) file->first = file->armatures.back();
      });
    }
    PartCounter counter(*file);
    std::set<const ArmatureModel*> endless;
    for (const auto& armature : file->armatures) {
      if (!isSound(armature->name, [&] { counter.Check(*armature); })) endless.insert(armature.get());
    }
    const auto isEndless = [&](const auto& armature) { return endless.contains(armature.get()); };
    if (isEndless(file->first)) file->first.reset();
    std::erase_if(file->armatures, isEndless);
    return file->armatures.empty() && !all.empty() ? nullptr : file;
  } catch (const std::exception& failure) {
    error = failure.what();
    return nullptr;
  }
}

}  // namespace Plotvane::Skeletons::Dragonbones
