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
  /// Visible area of each layer. Of layers that are missing here, any part may be visible.
  using AreaByLayer = std::map<std::string, Rect>;

  static VisibleAreas Predict(const Scene& scene, const CommandList& commands);

  /// Returns the visible part of an image in an object, and its size in pixels. `imageArea` is the image's
  /// position in its container, and `toObject` converts coordinates of the container to those of the object.
  ImageVisibility VisibilityOf(const std::string& objectID, const std::string& layer, const Affine& toObject,
                               const Rect& imageArea) const;

 private:
  /// At the largest zoom of the camera and the largest scale of an object.
  float maxPixelsPerUnit = 1;
  /// In the coordinates of the layers. Valid for objects that don't move.
  AreaByLayer layerAreas;
  /// For each object that moves, by id: the visible areas in the coordinates of the object.
  std::map<std::string, AreaByLayer> objectAreas;
};

}  // namespace Plotvane
