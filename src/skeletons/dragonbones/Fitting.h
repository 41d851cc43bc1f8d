#pragma once

#include <vector>

#include "skeletons/Model.h"

namespace Plotvane::Skeletons::Dragonbones {

/// Makes what was drawn for one skeleton hang on the bones of another.
class Fitting {
 public:
  Fitting(const Model& from, const Model& to);

  /// A shape with bones of its own finds them by name; any other hangs on `bone`, that of its new slot.
  AttachmentPtr Fit(const Attachment& attachment, int bone) const;

 private:
  /// For a bone that the other skeleton lacks, the next one above that it has.
  struct Place {
    int bone = 0;
    Affine toBone;
  };
  std::vector<Place> places;
};

}  // namespace Plotvane::Skeletons::Dragonbones
