#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "api/ApiClient.h"
#include "api/AskedAhead.h"
#include "app/GameServiceLinks.h"
#include "app/GameServiceRecords.h"
#include "app/OfferedStory.h"
#include "app/Payments.h"
#include "app/SaveNotes.h"
#include "base/Random.h"
#include "base/Result.h"
#include "platform/files/LocalFileStore.h"
#include "resources/AssetDownloadProvider.h"
#include "services/AnalyticsService.h"
#include "storage/RecordTypes.h"
#include "story/AppData.h"

namespace Plotvane {

/// The game's server, as the application sees it. Keeps what the log-in has brought, turns the server's
/// numbers and lists into what the story and the menus understand. What costs goes through `Payments`.
/// Each flow stands in a source file of its own, named below.
class GameService : public GameServiceRecords, private Payments::Account {
 public:
  struct Environment {
    Scheduler& scheduler;
    HttpClient& http;
    const LocalFileStore& files;
    /// Those of stories and of the application.
    const RecordTypes& types;
    /// This device's.
    const Clock& clock;
  };

  /// Without analytics nothing is reported. Whoever awaits an answer lets go of it before the service ends.
  GameService(Environment environment, ApiSettings settings, ApiClient::Identity identity,
              LinkSettings links = {}, AnalyticsService* analytics = nullptr);

  /// The server's time, which is meant by all that it says will happen at one. The device's own may be wrong.
  const Clock& GetClock() const { return clock; }

  // GameService.cpp

  Task<Result<UserStatus>> GetUserStatus();
  /// As of the last answer.
  const UserStatus& LatestStatus() const { return status; }
  /// Asks for the tickets that come back with time. It may be too early.
  Task<Result<TicketRefill>> RequestTicketRefill();
  /// Hears of balances that nobody asked for: those after a call that cost and had no answer.
  std::function<void(const UserStatus&)> onStatusSettled;

  // Languages (GameServiceLanguages.cpp) are known by their titles, as in "Русский".

  using Texts = std::map<std::string, std::string>;
  /// Those of the last run, until newer ones come; none at the first start.
  std::optional<Texts> GetCachedTexts();
  Task<Result<std::vector<std::string>>> DownloadLanguageList();
  Task<Result<>> SetLanguage(std::string title);
  /// As in "ru"; empty while the server's list is not there or lacks the language.
  std::string GetLanguageCode(const std::string& title) const;
  /// The texts of the language that was set. Fetched only when the server has newer ones.
  Task<Result<Texts>> DownloadI18N();

  /// They take over when the server can't serve: see Failure::isTakenOver. `endTime` is 0 when nobody knows.
  using MaintenanceHandler = std::function<void(int endTime, std::string link, std::string russianLink)>;
  void OnMaintenance(MaintenanceHandler handler);
  void SetForceUpdateHandler(std::function<void()> handler);

  // Log-in (GameServiceLogin.cpp) and story package (GameServiceStory.cpp)

  /// Brings the story too, from the disk when it is there as the server has it. While a newer one can't be
  /// had whole, that of the last log-in stays. A language has to be set.
  Task<Result<LoginResult>> Login(std::optional<std::string> accountId, std::optional<std::string> referrer);
  /// Hears the player's number before the story is fetched.
  std::function<void(const std::string& userId)> onLoggedIn;

  using ResourceEntry = AssetDownloadProvider::ManifestEntry;
  /// Where the story's files lie; asked once for each log-in.
  Task<Result<std::vector<ResourceEntry>>> DownloadResourcesList();
  /// They may lie elsewhere by now.
  void ForgetResources() { resources.reset(); }
  /// All that the story names, without addresses.
  std::vector<ResourceEntry> ListStoryFiles() const;
  /// Sends for what is needed next, which nobody has to wait for yet: that list and then, when it's known
  /// where the reader goes on, the progress in that episode.
  void AskAhead(const std::optional<std::string>& episodeId);

  // Progress (GameServiceProgress.cpp). `data` is the reader's present save; a new one is the caller's to
  // store.

  /// Where the reader stopped in an episode, on whatever device, or its beginning. `own` is the save of this
  /// device, which may be the latest.
  Task<Result<SaveData>> LoadGameProgress(std::string episodeId, std::optional<SaveData> own = {});
  Task<Result<>> SaveGameProgress(SaveData data);
  /// Unless somebody has read on elsewhere since.
  Task<Result<>> SaveIfLatest(SaveData data);
  /// Back to the episode's first chapter, without anything that was decided.
  Task<Result<NewSave>> ResetGameProgress(SaveData data);
  Task<Result<ChapterEnd>> EndChapter(SaveData data);
  /// Costs a ticket when the chapter is new.
  Task<Result<NewSave>> NextChapter(SaveData data);
  /// Another try costs nothing.
  bool IsNextChapterPaid(const SaveData& data) const;
  /// With the decisions with which the present chapter began.
  Task<Result<NewSave>> JumpToChapter(std::string chapterId, SaveData data);
  /// Costs a ticket from the second chapter on.
  Task<Result<NewSave>> RestartChapter(SaveData data);
  bool IsRestartPaid(const SaveData& data) const;
  /// Until the server knows the new place of which it is just being told.
  Task<> PlaceArrived();

  // Products (GameServiceProducts.cpp). When a call that costs gets no answer, the server is asked what
  // became of it. Only if that fails as well, the failure says `mayHaveHappened`; the next try finds out
  // first, also when the program was ended in between.

  /// Afterwards balances and products are as the server has them, also when an earlier payment had no answer.
  Task<Result<>> SettleEarlierPayment();
  Result<std::vector<LocalProduct>> GetLocalProducts() const;
  Task<Result<LocalPurchase>> RequestLocalPurchase(std::string id, int count);
  ShopLists GetShopProducts() const;
  /// For a log-in that has brought none.
  Task<Result<>> DownloadShopLists();
  Task<Result<UserStatus>> RequestExchange(std::string id);

  // Banners, links, bonuses and mini-games (GameServiceExtras.cpp)

  /// Those for other applications; none when the server sent no list.
  std::optional<std::vector<AdBanner>> GetAdBanners() const;
  SocialUrls GetSocialUrls() const;
  Task<Result<VideoBonus>> RequestVideoBonus();
  Task<Result<MinigameRound>> RequestMinigameStart();
  Task<Result<UserStatus>> RequestMinigameAdBonus();

 private:
  using Text = Records::Text;

  UserStatus ConvertUserStatus(const Records::UserStatus& record);
  /// A failure when the answer lacks the balances.
  Result<UserStatus> ConvertUserStatus(const std::optional<Records::UserStatus>& record);

  const Records::LanguageEntry* FindLanguage(const Text& title) const;
  const Records::LanguageEntry* CurrentLanguage() const { return FindLanguage(language); }
  void ReadTexts();
  Task<Result<Texts>> DownloadTexts(int languageId, Text version);

  void KeepLists(const Records::LoginResponse& answer);
  void KeepConstants(const Records::Pairs<Text>& received);
  GameConstants ReadGameConstants() const;
  static LoginBonus ReadBonus(const Records::LoginResponse& answer);
  Task<Result<>> PrepareStory(Records::DramaPackageInfo package);
  Task<Result<>> DownloadStory(Records::DramaPackageInfo package);
  Task<Result<Records::ResourcesListResponse>> RequestResourcesList();
  Task<HttpResponse> Download(ResourceEntry entry);
  /// For what can be fetched again: a failure is no more than a warning.
  template <class Record>
  void Keep(const std::string& file, const Record& record, const std::string& warning) const;
  template <class Record>
  std::optional<Record> ReadKept(const std::string& file) const;
  std::string DefaultPlayerName() const;

  SaveData AtStart(const std::optional<std::string>& chapterId, const SaveData& data) const;
  ApiClient::ProgressPosition ToApiSave(const SaveData& save);
  /// That of the present language; `season` is the server's number of the episode.
  std::optional<Records::ProgressRecord> FindRecord(const Records::List<Records::ProgressRecord>& records,
                                                    int season) const;
  /// None when nobody can tell where the record stands.
  Task<Result<std::optional<SaveData>>> ConvertSaveData(Records::ProgressRecord record, Text nickname);
  std::optional<SaveData> ReadSave(const Records::ProgressRecord& record) const;
  Task<Result<std::optional<std::string>>> FindCommand(std::string path, int number);
  /// All that the server knows of a season: the reader's place, products and balances.
  Task<Result<Records::LoadGameProgressResponse>> AskProgress(int season);
  /// What is reported from now on happens there.
  void SetAnalyticsContext(const SaveData& save);
  /// Keeps a step between chapters, for which the player may have paid, on the server too.
  Task<Result<NewSave>> FinishStep(std::string payment, SaveData save, UserStatus status);
  static std::string NextChapterPayment(const SaveData& data);
  static std::string RestartPayment(const SaveData& data);

  struct ProductEntry : LocalProduct {
    int dramaId = 0, episodeId = 0, chapterId = 0;
  };
  /// Those of one episode, or of the whole story.
  void KeepProducts(const Records::List<Records::PurchasedLocalProduct>& products, int episodeId = 0);
  const ProductEntry* FindProduct(const std::string& id) const;

  // What the payments ask

  int Balance(Currency currency) const override { return status.Balance(currency); }
  int CountOf(const std::string& productId) const override;
  Task<Result<>> Ask() override;

  template <class Response>
  Task<Result<>> Take(Task<Result<Response>> call,
                      std::type_identity_t<std::optional<Response>>* answer = nullptr, int episodeId = 0);
  template <class Response>
  Task<Result<Response>> InOrder(Task<Result<Response>> call);

  const Environment environment;
  const std::string packageName;
  const LinkSettings links;
  AnalyticsService* const analytics;
  ServerClock clock;
  ApiClient api;
  Random random;

  std::optional<std::vector<Records::LanguageEntry>> languages;
  std::optional<std::string> language;
  std::optional<Data::I18NData> texts;

  /// As of the last answer.
  UserStatus status;
  /// Of a log-in that brought no story: the player hears of it with the next one.
  LoginBonus untoldBonus;
  using Constants = std::map<std::string, std::string>;
  Constants constants;
  std::optional<std::vector<Records::ShopProduct>> shopProducts;
  std::optional<std::vector<Records::ExchangeItem>> exchangeItems;
  std::optional<std::vector<Records::AdBanner>> adBanners;

  OfferedStory story;
  Records::DramaInfoKind dramaSex{};
  std::optional<std::vector<ResourceEntry>> resources;
  AskedAhead<Records::ResourcesListResponse> earlyResources{environment.scheduler};

  /// The server's number of the episode that was loaded last.
  int episodeInPlay = 0;
  AskedAhead<Records::LoadGameProgressResponse> earlyProgress{environment.scheduler};
  SaveNotes saveNotes{environment.files, environment.types};
  Turns moves;
  std::optional<std::vector<ProductEntry>> localProducts;
  Payments payments;
};

}  // namespace Plotvane
