#include "skeletons/SkeletonMesh.h"
#include "skeletons/spine/SpineReader.h"

using namespace Plotvane;
using namespace Plotvane::Skeletons;

/// Checks that every skeleton that can be read can also be animated and drawn, with each of its skins.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const SpineAtlas atlas =
      *ReadSpineAtlas("p.png\nsize: 8,8\na\nbounds: 0,0,4,4\nb\nbounds: 4,4,2,4\nrotate: 90\n");
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  (void)ReadSpineAtlas(text);
  const auto model = ReadSpineSkeleton(text, atlas);
  if (!model) return 0;
  Skeleton skeleton(*model);
  SkeletonMesh mesh;
  for (int skin = 0; skin < static_cast<int>((*model)->skins.size()); ++skin) {
    skeleton.SetSkin(skin);
    for (const Animation& animation : (*model)->animations) {
      for (const float progress : {0.0F, 0.4F, 1.0F}) {
        skeleton.ResetPose();
        animation.Apply(progress * animation.duration, skeleton.GetSkinAttachments(), skeleton.pose);
        skeleton.Update();
        mesh.Clear();
        mesh.Add(skeleton);
      }
    }
  }
  return 0;
}
