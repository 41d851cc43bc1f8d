#include <algorithm>
#include <utility>

#include "skeletons/BoneSpace.h"
#include "skeletons/spine/SpineDraft.h"

namespace Plotvane::Skeletons {
namespace {

/// Of all attachments together. Linked meshes name many points in few letters.
constexpr std::size_t MostPoints = 2'000'000;

class SkinReader {
 public:
  SkinReader(const Json& skins, SpineDraft& draft) : skins(skins), draft(draft) {}

  void Read() {
    std::vector<Skin>& all = draft.model.skins;
    // What other skins lack comes from this one, so it stands first.
    AddSkin("default");
    for (const Json& skin : skins) {
      const std::string name = Text(skin, "name");
      if (!draft.skins.contains(name)) AddSkin(name);
    }
    for (const Json& skin : skins) {
      const int number = Find(draft.skins, Text(skin, "name"));
      for (const Json& bone : List(skin, "bones"))
        all[number].bones.push_back(Find(draft.bones, bone.get<std::string>()));
      for (const char* kind : {"ik", "transform", "path"}) {
        for (const Json& name : List(skin, kind))
          all[number].constraints.push_back(Find(draft.constraints, kind + name.get<std::string>()));
      }
      for (const auto& [slotName, attachments] : Members(skin, "attachments").items()) {
        const int slot = Find(draft.slots, slotName);
        for (const auto& [name, attachment] : attachments.items())
          ReadAttachment({number, slot, draft.NameAttachment(slot, name)}, name, attachment);
      }
    }
    LinkMeshes();
    for (const auto& [place, attachment] : draft.worn) {
      const auto& [skin, slot, name] = place;
      all[skin].entries.push_back({slot, name, attachment});
    }
  }

 private:
  using Place = std::tuple<int, int, int>;
  struct Link {
    Place place, parent;
    std::shared_ptr<Attachment> mesh;
    const SpineAtlas::Region* region;
    bool followsDeform;
  };

  void AddSkin(const std::string& name) {
    draft.skins.emplace(name, static_cast<int>(draft.model.skins.size()));
    draft.model.skins.push_back({.name = name});
  }

  void ReadAttachment(const Place& place, const std::string& key, const Json& json) {
    auto attachment = std::make_shared<Attachment>();
    attachment->name = Text(json, "name", key);
    attachment->color = ToColor(Text(json, "color", "ffffffff"));
    attachment->deformId = attachmentCount++;
    const int slot = std::get<1>(place);
    const std::string type = Text(json, "type", "region");
    if (type == "region") {
      ReadPicture(json, slot, *attachment);
    } else if (type == "mesh") {
      ReadMesh(json, slot, *attachment);
    } else if (type == "linkedmesh") {
      return AddLink(place, json, std::move(attachment));
    } else if (type == "clipping") {
      attachment->kind = Attachment::Kind::Clipping;
      attachment->shape = ReadPoints(json, slot, ReadCount(json));
      if (const Json* end = Find(json, "end"))
        attachment->lastClipped = Find(draft.slots, end->get<std::string>());
    } else if (type == "path") {
      attachment->kind = Attachment::Kind::Path;
      attachment->shape = ReadPoints(json, slot, ReadCount(json));
      attachment->isClosed = Flag(json, "closed", false);
      attachment->hasConstantSpeed = Flag(json, "constantSpeed", true);
      for (const Json& length : List(json, "lengths")) attachment->lengths.push_back(ToNumber(length));
    } else {
      return;  // points and boxes that nobody sees
    }
    draft.worn[place] = std::move(attachment);
  }

  const SpineAtlas::Region& RegionOf(const Json& json, const std::string& name) const {
    const std::string path = Text(json, "path", name);
    const auto region = draft.atlas.regions.find(path);
    if (region == draft.atlas.regions.end())
      throw FileFormatError("the atlas has no picture \"" + path + "\"");
    return region->second;
  }

  void ReadPicture(const Json& json, int slot, Attachment& picture) {
    const SpineAtlas::Region& region = RegionOf(json, picture.name);
    const Vec2 size{Number(json, "width"), Number(json, "height")};
    const Affine placed =
        Affine::Placement({Number(json, "x"), Number(json, "y")}, Number(json, "rotation") * RadiansPerDegree,
                          {Number(json, "scaleX", 1), Number(json, "scaleY", 1)});
    const auto [left, top] = region.upperLeft;
    const auto [right, bottom] = region.lowerRight;
    Shape shape;
    for (const Vec2 corner : {Vec2{left, bottom}, {right, bottom}, {right, top}, {left, top}}) {
      const Vec2 point = placed.Apply({(corner.x - 0.5F) * size.x, (0.5F - corner.y) * size.y});
      shape.influences.push_back({.bone = draft.model.slots[slot].bone, .position = point});
      picture.uvs.push_back(region.toPage.Apply(corner));
    }
    shape.triangles = {0, 1, 2, 2, 3, 0};
    picture.page = region.page;
    picture.shape = std::make_shared<const Shape>(std::move(shape));
    Count(4);
  }

  void ReadMesh(const Json& json, int slot, Attachment& mesh) {
    const Json& numbers = List(json, "uvs");
    std::vector<Vec2> uvs;
    for (std::size_t i = 0; i + 1 < numbers.size(); i += 2)
      uvs.push_back({ToNumber(numbers[i]), ToNumber(numbers[i + 1])});
    auto shape = ReadPoints(json, slot, uvs.size());
    for (const Json& corner : List(json, "triangles")) {
      const float point = ToNumber(corner);
      Expect(point >= 0 && point <= 65'535, "a triangle of points that aren't there");
      shape->triangles.push_back(static_cast<std::uint16_t>(point));
    }
    Show(RegionOf(json, mesh.name), uvs, mesh);
    pictureUvs[shape.get()] = std::move(uvs);
    mesh.shape = std::move(shape);
  }

  static void Show(const SpineAtlas::Region& region, const std::vector<Vec2>& uvs, Attachment& mesh) {
    mesh.page = region.page;
    for (const Vec2 uv : uvs) mesh.uvs.push_back(region.toPage.Apply(uv));
  }

  static std::size_t ReadCount(const Json& json) {
    return static_cast<std::size_t>(std::clamp(Number(json, "vertexCount"), 0.0F, 1e6F));
  }

  std::shared_ptr<Shape> ReadPoints(const Json& json, int slot, std::size_t count) {
    const Json& numbers = List(json, "vertices");
    auto shape = std::make_shared<Shape>();
    std::size_t at = 0;
    const auto next = [&] {
      if (at >= numbers.size()) throw FileFormatError("a shape with too few numbers");
      return ToNumber(numbers[at++]);
    };
    const bool isWeighted = numbers.size() > 2 * count;
    while (isWeighted && at < numbers.size()) {
      const float influences = next();
      if (influences < 0 || influences > 1000) throw FileFormatError("a point with too many bones");
      shape->influenceCounts.push_back(static_cast<std::uint16_t>(influences));
      for (int i = 0; i < shape->influenceCounts.back(); ++i) {
        const float bone = next(), x = next(), y = next(), weight = next();
        shape->influences.push_back({bone >= 0 && bone < 1e6F ? static_cast<int>(bone) : -1, weight, {x, y}});
      }
    }
    while (at < numbers.size()) {
      const float x = next(), y = next();
      shape->influences.push_back({.bone = draft.model.slots[slot].bone, .position = {x, y}});
    }
    if (shape->PointCount() != count) throw FileFormatError("a shape with too few or too many points");
    Count(count);
    return shape;
  }

  void AddLink(const Place& place, const Json& json, std::shared_ptr<Attachment> mesh) {
    const int slot = std::get<1>(place);
    // The parent may come later in the file.
    const Place parent{Find(draft.skins, Text(json, "skin", "default")), slot,
                       draft.NameAttachment(slot, Text(json, "parent"))};
    const SpineAtlas::Region& region = RegionOf(json, mesh->name);
    links.push_back({place, parent, std::move(mesh), &region, Flag(json, "deform", true)});
  }

  /// A parent may be linked itself, but the chains are short.
  void LinkMeshes() {
    for (int i = 0; i < 10 && !links.empty(); ++i) {
      std::erase_if(links, [&](Link& link) {
        const auto found = draft.worn.find(link.parent);
        if (found == draft.worn.end()) return false;
        const auto uvs = pictureUvs.find(found->second->shape.get());
        if (uvs == pictureUvs.end())
          throw FileFormatError("mesh \"" + link.mesh->name + "\" is linked to no mesh");
        Count(uvs->second.size());
        link.mesh->shape = found->second->shape;
        if (link.followsDeform) link.mesh->deformId = found->second->deformId;
        Show(*link.region, uvs->second, *link.mesh);
        draft.worn[link.place] = std::move(link.mesh);
        return true;
      });
    }
    if (!links.empty()) throw FileFormatError("mesh \"" + links.front().mesh->name + "\" is linked to none");
  }

  void Count(std::size_t more) {
    points += more;
    if (points > MostPoints) throw FileFormatError("too many points");
  }

  const Json& skins;
  SpineDraft& draft;
  std::vector<Link> links;
  /// For meshes that are linked to them: where their points lie in a picture, whichever it is.
  std::unordered_map<const Shape*, std::vector<Vec2>> pictureUvs;
  int attachmentCount = 0;
  std::size_t points = 0;
};

}  // namespace

void ReadSkins(const Json& skins, SpineDraft& draft) {
  SkinReader(skins, draft).Read();
}

}  // namespace Plotvane::Skeletons
