#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/CommandList.h"
#include "scene/Scene.h"

namespace Plotvane {

/// Predicts which parts of the scene the camera will show while some commands play, so that only these parts
/// of images need to be loaded.
class VisibleAreas {
 public:
  VisibleAreas(const Scene& scene, const CommandList& commands);

  /// Returns the visible part of an image in an object, and its size in pixels. `toObject` converts the
  /// coordinates of `place` to those of the object.
  ImageVisibility ViewOf(const std::string& objectID, const std::string& layer, const Affine& toObject,
                         const Rect& place) const;

 private:
  /// By layer; of those that aren't here anything may be seen.
  using Parts = std::map<std::string, Rect>;

  void Look(const Scene& scene, const std::vector<Placement>& places, const CommandList& commands);
  /// What is seen from an object that stands in all these places and on the way between them.
  Parts SeenFrom(const std::vector<Placement>& places) const;

  /// The most that a unit of the design covers.
  float pixelsPerUnit = 1;
  /// What the camera shows at most, in the coordinates of the layers.
  Parts layers;
  /// The same in those of the objects that move.
  std::map<std::string, Parts> objects;
};

}  // namespace Plotvane
