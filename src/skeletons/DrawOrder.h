#pragma once

#include <cstdint>
#include <utility>
#include <vector>

namespace Plotvane::Skeletons {

/// Moves some slots within the draw order, and returns the indices of all slots from back to front. `moves`:
/// pairs of a slot's index and the number of positions by which it moves. The other slots keep their order
/// and fill the gaps. Returns an empty list if a slot would move out of range, or two slots to the same
/// position.
///
/// Example: moving slot 0 by 2 in a list of four slots results in 1, 2, 0, 3.
std::vector<std::uint16_t> ReorderSlots(std::size_t slotCount, const std::vector<std::pair<int, int>>& moves);

}  // namespace Plotvane::Skeletons
