#pragma once

#include <functional>
#include <map>
#include <string>

#include "platform/files/Settings.h"

namespace Plotvane {

/// Where the options of a story that cost rubies are paid for.
class Shop {
 public:
  /// Runs once, with a message for the player when nothing was bought.
  using Result = std::function<void(const std::string& error)>;

  virtual ~Shop() = default;
  virtual int Rubies() const = 0;
  /// What is still to be paid; 0 for options that are free or bought already.
  virtual int Price(const std::string& id) const = 0;
  virtual void Buy(const std::string& id, Result done) = 0;
};

/// Keeps rubies and purchases on the device.
class LocalShop : public Shop {
 public:
  LocalShop(Settings& settings, std::map<std::string, int> prices)
      : settings(settings), prices(std::move(prices)) {}

  int Rubies() const override;
  int Price(const std::string& id) const override;
  void Buy(const std::string& id, Result done) override;

 private:
  Settings& settings;
  const std::map<std::string, int> prices;
};

}  // namespace Plotvane
