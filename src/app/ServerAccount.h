#pragma once

#include <optional>
#include <string>
#include <vector>

#include "api/ApiClient.h"
#include "app/Shop.h"
#include "story/DramaData.h"
#include "story/SaveData.h"

namespace Plotvane {

/// The reader's account on the game's server: it holds the rubies, sells options and keeps a copy of the
/// reader's position.
class ServerAccount : public Shop {
 public:
  ServerAccount(Scheduler& scheduler, ApiClient& client, const Drama::DramaData& drama)
      : scheduler(scheduler), client(client), drama(drama) {}
  ~ServerAccount() override;

  struct SignedIn {
    /// Empty when the account can be used.
    std::string error;
    /// Where the reader stopped, perhaps on another device.
    std::optional<SaveData> save;
  };
  /// `language` as in "en"; positions are kept for each.
  void SignIn(const std::string& language, const std::optional<std::string>& episodeId,
              std::function<void(SignedIn)> done);
  /// Sent beside the reading; a failure is only logged.
  void Upload(const SaveData& save);

  int Rubies() const override { return rubies; }
  int Price(const std::string& id) const override;
  void Buy(const std::string& id, Result done) override;

 private:
  Task<SignedIn> LogIn(std::string language, std::optional<std::string> episodeId);
  Task<> Send(ApiClient::ProgressPosition position, std::optional<std::string> nickname);
  Task<> Purchase(std::string id, Result done);

  void Keep(const std::optional<Records::UserStatus>& status);
  const Records::PurchasedLocalProduct* Find(const std::string& id) const;
  /// The server's number of an episode; that of the first one when it has none.
  int EpisodeNumber(const std::optional<std::string>& episodeId) const;

  Scheduler& scheduler;
  ApiClient& client;
  const Drama::DramaData& drama;

  int rubies = 0;
  int dramaNumber = 0;
  int saveCounter = 0;
  std::vector<Records::EpisodeInfo> episodes;
  std::vector<Records::PurchasedLocalProduct> products;
  /// What is under way ends with the account.
  std::vector<Scheduler::Handle> calls;
};

}  // namespace Plotvane
