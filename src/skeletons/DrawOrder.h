#pragma once

#include <cstdint>
#include <utility>
#include <vector>

namespace Plotvane::Skeletons {

/// The slots from back to front after some of them have moved. Each of `moves` is the number of a slot and
/// the distance from its usual position; the other slots fill the gaps. Empty if a slot would leave the range
/// or two would get the same position.
std::vector<std::uint16_t> ReorderSlots(std::size_t slotCount, const std::vector<std::pair<int, int>>& moves);

}  // namespace Plotvane::Skeletons
