#include "app/Shop.h"

namespace Plotvane {
namespace {

constexpr const char* RubiesKey = "rubies";
constexpr int RubiesAtFirst = 30;

std::string BoughtKey(const std::string& id) {
  return "bought." + id;
}

}  // namespace

int LocalShop::Rubies() const {
  return settings.GetInt(RubiesKey, RubiesAtFirst);
}

int LocalShop::Price(const std::string& id) const {
  const auto price = prices.find(id);
  return price == prices.end() || settings.GetInt(BoughtKey(id)) > 0 ? 0 : price->second;
}

void LocalShop::Buy(const std::string& id, Result done) {
  settings.SetInt(RubiesKey, Rubies() - Price(id));
  settings.SetInt(BoughtKey(id), 1);
  settings.Flush();
  done("");
}

}  // namespace Plotvane
