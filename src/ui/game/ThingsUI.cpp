#include "ui/game/ThingsUI.h"

#include <algorithm>

#include "platform/ui/Canvas.h"

namespace Plotvane {

/// Lies where the thing is seen, whatever the layout says.
class ThingsUI::Spot : public Ui::Element {
 public:
  explicit Spot(ThingsUI& owner) : owner(owner) {
    settles = 0.4f;
    look.radius = 20;
  }

  void Place(const Rect& pixels) {
    place = pixels;
    const float units = 1 / GetCanvas()->PixelsPerUnit();
    SetArea({place.x * units, place.y * units, place.width * units, place.height * units});
  }
  void Arrange(const Rect&) override {}

  bool IsControl() const override { return true; }
  void OnPointer(const Ui::PointerEvent& event) override {
    if (event.phase == Ui::PointerEvent::Phase::Release) owner.touched = place;
  }

 private:
  ThingsUI& owner;
  Rect place;
};

void ThingsUI::Show(const std::vector<Thing>& things) {
  const auto& spots = root.Children();
  for (std::size_t i = 0; i < things.size(); ++i) {
    if (i == spots.size() || spots[i]->name != things[i].id) {
      while (spots.size() > i) spots.back()->Remove();
      root.Add(std::make_shared<Spot>(*this)).name = things[i].id;
    }
    static_cast<Spot&>(*spots[i]).Place(things[i].place);
  }
  while (spots.size() > things.size()) spots.back()->Remove();
}

bool ThingsUI::AreSettled() const {
  return std::ranges::all_of(root.Children(), [](const auto& spot) { return spot->IsSettled(); });
}

}  // namespace Plotvane
