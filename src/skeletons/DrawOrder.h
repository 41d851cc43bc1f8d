#pragma once

#include <cstdint>
#include <utility>
#include <vector>

namespace Plotvane::Skeletons {

/// The slots from back to front when some of them, told by number and distance, move from their usual places
/// and the others fill the gaps. Empty when a slot would leave the order or two meet in one place.
std::vector<std::uint16_t> MovedOrder(std::size_t slotCount, const std::vector<std::pair<int, int>>& moves);

}  // namespace Plotvane::Skeletons
