#include "skeletons/dragonbones/DragonBonesData.h"

#include <algorithm>

#include "platform/graphics/Mesh.h"

namespace Plotvane::Skeletons::Dragonbones {
namespace {

/// A picture of an atlas with the page that it lies on.
struct Cut {
  const AtlasFile::Picture* picture = nullptr;
  std::shared_ptr<const Page> page;
  Vec2 pageSize;

  /// From a point of the picture, which goes from (0, 0) in its lower left corner to (1, 1), to the page.
  Vec2 OnPage(Vec2 point) const {
    const Rect& place = picture->place;
    const float right = point.x * place.width, down = (1 - point.y) * place.height;
    const Vec2 pixel = picture->isTurned ? Vec2{place.x + place.height - down, place.y + right}
                                         : Vec2{place.x + right, place.y + down};
    return {pixel.x / pageSize.x, 1 - pixel.y / pageSize.y};
  }
};

class Cutter {
 public:
  explicit Cutter(const std::vector<DragonBonesData::Atlas>& atlases) : atlases(atlases) {
    for (const DragonBonesData::Atlas& atlas : atlases)
      pages.push_back(std::make_shared<Page>(Page{.name = atlas.file->imagePath, .texture = atlas.texture}));
  }

  /// Without a picture when no atlas has one of that name.
  Cut Find(const std::string& name) const {
    for (std::size_t i = 0; i < atlases.size(); ++i) {
      const auto found = atlases[i].file->pictures.find(name);
      if (found != atlases[i].file->pictures.end()) return {&found->second, pages[i], atlases[i].size};
    }
    return {};
  }

 private:
  const std::vector<DragonBonesData::Atlas>& atlases;
  std::vector<std::shared_ptr<const Page>> pages;
};

AttachmentPtr MakePicture(const Display& display, int bone, const Cut& cut) {
  const AtlasFile::Picture& picture = *cut.picture;
  const auto attachment = std::make_shared<Attachment>();
  const auto shape = std::make_shared<Shape>();
  for (const Vec2 corner : {Vec2{0, 0}, Vec2{1, 0}, Vec2{0, 1}, Vec2{1, 1}}) {
    // The pivot lies in the origin; the file counts from the upper edge.
    const Vec2 point{
        picture.frameStart.x + corner.x * picture.place.width - display.pivot.x * picture.frameSize.x,
        display.pivot.y * picture.frameSize.y - picture.frameStart.y - (1 - corner.y) * picture.place.height};
    shape->influences.push_back({bone, 1, display.placed.Apply(point)});
    attachment->uvs.push_back(cut.OnPage(corner));
  }
  shape->triangles.assign(QuadIndices.begin(), QuadIndices.end());
  attachment->name = display.name;
  attachment->shape = shape;
  attachment->page = cut.page;
  return attachment;
}

AttachmentPtr MakeMesh(const Display& display, const Cut& cut) {
  const auto attachment = std::make_shared<Attachment>(*display.mesh);
  for (Vec2& uv : attachment->uvs) uv = cut.OnPage(uv);
  attachment->page = cut.page;
  return attachment;
}

}  // namespace

DragonBonesData::DragonBonesData(std::shared_ptr<const ArmatureFile> newFile,
                                 const std::vector<Atlas>& atlases)
    : file(std::move(newFile)) {
  const Cutter cutter(atlases);
  for (const auto& armature : file->armatures) {
    Displays& all = displays.emplace_back(armature->displays.size());
    for (std::size_t slot = 0; slot < all.size(); ++slot) {
      const int bone = armature->model->slots[slot].bone;
      for (const Display& display : armature->displays[slot]) {
        const bool isDrawn = display.kind == Display::Kind::Picture || display.kind == Display::Kind::Mesh;
        const Cut cut = isDrawn ? cutter.Find(display.source) : Cut();
        AttachmentPtr& shown = all[slot].emplace_back();
        if (cut.picture) shown = display.mesh ? MakeMesh(display, cut) : MakePicture(display, bone, cut);
      }
    }
  }
}

const Displays& DragonBonesData::DisplaysOf(const ArmatureModel& armature) const {
  const auto found =
      std::ranges::find(file->armatures, &armature, [](const auto& known) { return known.get(); });
  return displays[found - file->armatures.begin()];
}

}  // namespace Plotvane::Skeletons::Dragonbones
