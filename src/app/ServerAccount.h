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

  /// `language` as in "en"; positions are kept for each. The account can be used when `done` hears of no
  /// error.
  void SignIn(const std::string& language, const std::optional<std::string>& episodeId, Result done);
  /// Where the reader stopped, perhaps on another device, as it was when signing in.
  const std::optional<SaveData>& StoredSave() const { return storedSave; }
  /// Sent beside the reading, in place of a position that is still on its way; a failure is only logged.
  void Upload(const SaveData& save);

  int Rubies() const override { return rubies; }
  int Price(const std::string& id) const override;
  void Buy(const std::string& id, Result done) override;

 private:
  // They bring what went wrong, or an empty text.
  Task<std::string> LogIn(std::string language, std::optional<std::string> episodeId);
  Task<std::string> Purchase(std::string id);
  Task<> AskWhatIsOwned(int episode);
  Task<> Send(ApiClient::ProgressPosition position, std::optional<std::string> nickname);

  /// Runs `done` with what the call brings, or without it when the server is silent for long. The call goes
  /// on then: what was bought after all is bought.
  void Await(Task<std::string> call, Result done);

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
  bool isBuying = false;
  std::optional<SaveData> storedSave;
  std::vector<Records::EpisodeInfo> episodes;
  std::vector<Records::PurchasedLocalProduct> products;
  /// What is under way ends with the account.
  std::vector<Scheduler::Handle> calls;
  Scheduler::Handle upload;
};

}  // namespace Plotvane
