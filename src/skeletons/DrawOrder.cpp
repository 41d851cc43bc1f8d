#include "skeletons/DrawOrder.h"

#include <algorithm>

namespace Plotvane::Skeletons {

std::vector<std::uint16_t> ReorderSlots(std::size_t slotCount,
                                        const std::vector<std::pair<int, int>>& moves) {
  constexpr int free = -1;
  std::vector<int> order(slotCount, free);
  std::vector<char> isMoved(slotCount);
  const auto count = static_cast<std::int64_t>(slotCount);
  for (const auto& [slot, distance] : moves) {
    const std::int64_t place = std::int64_t{slot} + distance;
    if (slot < 0 || slot >= count || isMoved[slot] || place < 0 || place >= count || order[place] != free)
      return {};
    order[place] = slot;
    isMoved[slot] = true;
  }
  auto gap = order.begin();
  for (std::size_t slot = 0; slot < slotCount; ++slot) {
    if (isMoved[slot]) continue;
    gap = std::find(gap, order.end(), free);
    *gap = static_cast<int>(slot);
  }
  return {order.begin(), order.end()};
}

}  // namespace Plotvane::Skeletons
