#include "skeletons/DrawOrder.h"

#include <algorithm>

namespace Plotvane::Skeletons {

// Moves some slots (the layers of a character) forward or backward in the draw order. The other slots fill
// the gaps. Returns an empty list if a slot would move out of range, or two slots to the same position.
std::vector<std::uint16_t> ReorderSlots(std::size_t slotCount,
                                        const std::vector<std::pair<int, int>>& moves) {
  constexpr int Unassigned = -1;
  std::vector<int> order(slotCount, Unassigned);
  std::vector<char> isMoved(slotCount);
  const auto count = static_cast<std::int64_t>(slotCount);
  const auto isInRange = [count](std::int64_t index) { return index >= 0 && index < count; };

  // Place the moved slots first.
  for (const auto& [slot, distance] : moves) {
    const std::int64_t position = std::int64_t{slot} + distance;
    if (!isInRange(slot) || !isInRange(position)) return {};
    const bool isTaken = order[position] != Unassigned;
    if (isMoved[slot] || isTaken) return {};
    order[position] = slot;
    isMoved[slot] = true;
  }

  // Then fill the gaps with the other slots.
  auto gap = order.begin();
  for (std::size_t slot = 0; slot < slotCount; ++slot) {
    if (isMoved[slot]) continue;
    gap = std::find(gap, order.end(), Unassigned);
    *gap = static_cast<int>(slot);
  }
  return {order.begin(), order.end()};
}

}  // namespace Plotvane::Skeletons
