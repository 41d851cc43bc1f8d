#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/CommandList.h"
#include "scene/Scene.h"

namespace Plotvane {

/// What will be seen of the scene while some commands play, as far as they tell: no more of its pictures
/// needs to be loaded.
class Outlook {
 public:
  Outlook(const Scene& scene, const CommandList& commands);

  /// Of a picture in an object, which has its place in coordinates that `toObject` leads from.
  PictureView ViewOf(const std::string& objectID, const std::string& layer, const Affine& toObject,
                     const Rect& place) const;

 private:
  struct Moves {
    /// All between them is on the way.
    std::vector<Placement> places{{}};
    /// To a place that is found only then.
    bool goesAnywhere = false;
  };

  void Look(const Scene& scene, const Moves& cameraMoves, const CommandList& commands);

  /// The most that a unit of the design covers.
  float pixelsPerUnit = 1;
  /// What the camera shows of each layer at most; of those that aren't here it may show anything.
  std::map<std::string, Rect> layers;
  std::map<std::string, Moves> objects;
};

}  // namespace Plotvane
