#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/CommandList.h"
#include "scene/Scene.h"

namespace Plotvane {

/// Predicts which parts of the scene the camera will show while a list of commands plays, so that only these
/// parts of images need to be loaded.
class VisibleAreas {
 public:
  /// The visible area of each layer. Layers without an entry may be visible everywhere.
  using AreaByLayer = std::map<std::string, Rect>;

  static VisibleAreas Predict(const Scene& scene, const CommandList& commands);

  /// Returns the part of an image that will be visible, and the size in pixels at which the whole image will
  /// appear. `imageArea` is in the coordinates of the image's parent node, and `parentToObject` converts them
  /// to those of the scene object.
  ImageVisibility VisibilityOf(const std::string& objectID, const std::string& layer,
                               const Affine& parentToObject, const Rect& imageArea) const;

 private:
  const Rect* FindVisibleArea(const std::string& objectID, const std::string& layer) const;

  /// Number of screen pixels per design unit, at the largest zoom of the camera and the largest scale of an
  /// object.
  float maxPixelsPerUnit = 1;
  /// For each layer, the area that may be visible, in layer coordinates. Also used for objects that no
  /// command moves, because their object coordinates equal the layer coordinates.
  AreaByLayer layerAreas;
  /// For each object that a command moves, the areas that may be visible, in object coordinates. The key is
  /// the object's id.
  std::map<std::string, AreaByLayer> objectAreas;
};

}  // namespace Plotvane
