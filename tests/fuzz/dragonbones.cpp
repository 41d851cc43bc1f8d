#include "skeletons/dragonbones/Armature.h"

using namespace Plotvane;
using namespace Plotvane::Skeletons;
using namespace Plotvane::Skeletons::Dragonbones;

/// Checks that every armature that can be read can also be animated and drawn, and that its skin can be
/// applied.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  std::string error;
  auto atlas = AtlasFile::Parse(text, error);
  // Most inputs are armatures. They get an atlas with one image.
  if (!atlas)
    atlas = AtlasFile::Parse(R"({"imagePath": "a", "SubTexture": [{"name": "a", "width": 4}]})", error);
  const auto file = ArmatureFile::Parse(text, error);
  if (!file) return 0;
  const auto skeletonData =
      std::make_shared<DragonBonesData>(file, std::vector<DragonBonesData::Atlas>{{atlas, nullptr, {8, 8}}});
  SkeletonMesh mesh;
  for (const auto& model : file->armatures) {
    Armature armature(skeletonData, model);
    armature.ReplaceSkin(skeletonData);
    for (const Animation& animation : model->skeleton->animations) {
      for (const float progress : {0.0F, 0.4F, 1.0F}) {
        armature.SeekAnimation(animation, progress);
        armature.UpdatePoseIfOutdated();
        mesh.Clear();
        armature.AddToMesh(mesh);
      }
      armature.Play(animation);
      armature.Advance(0.1F);
    }
  }
  return 0;
}
