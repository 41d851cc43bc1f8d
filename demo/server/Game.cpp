#include "Game.h"

#include <algorithm>
#include <fstream>

#include <nlohmann/json.hpp>
#include <openssl/sha.h>

#include "base/Assets.h"
#include "base/Random.h"
#include "platform/files/Files.h"
#include "records/Codec.h"
#include "records/Login.h"
#include "records/Reports.h"

namespace Plotvane::Demo {

using namespace Records;

namespace {

using Json = nlohmann::ordered_json;

/// A command that asks for what can't be had. The whole batch is refused.
struct Refused : std::runtime_error {
  Refused() : std::runtime_error("refused") {}
};

std::map<std::string, Bytes, std::less<>> ReadCatalogue() {
  std::ifstream file(CATALOGUE_FILE);
  std::map<std::string, Bytes, std::less<>> catalogue;
  const auto json = Json::parse(file);
  for (const auto& [code, answer] : json.items()) catalogue[code] = Json::to_msgpack(answer);
  return catalogue;
}

std::string Digest(const std::string& text) {
  Bytes digest(SHA256_DIGEST_LENGTH);
  SHA256(AsBytes(text).data(), text.size(), digest.data());
  return ToBase64(digest);
}

template <class T>
T Parse(ByteView bytes) {
  MessagePack::Reader in(bytes);
  T value{};
  Codec::Read(in, value);
  return value;
}

std::int32_t Number(const Text& text) {
  try {
    return std::stoi(text.value());
  } catch (const std::exception&) {
    throw Refused();
  }
}

std::int32_t Now() {
  return static_cast<std::int32_t>(std::time(nullptr));
}

/// One command on its turn.
struct Turn {
  Game& game;
  Account& account;
  std::string code;
  ByteView command;
  std::vector<std::pair<std::string, Bytes>>& answers;

  template <class Command>
  Command Read() const {
    return Parse<Command>(command);
  }
  template <class T>
  T Catalogue(std::string_view code) const {
    return Parse<T>(game.catalogue.find(code)->second);
  }
  template <class T>
  void Answer(const T& value) const {
    answers.emplace_back(code, Encode(value));
  }
  std::int32_t& Balance(AssetGroup group) const {
    switch (group) {
      case AssetGroup::Ruby:
        return account.status.ruby;
      case AssetGroup::Ticket:
        return account.status.ticket;
      case AssetGroup::Point:
        return account.status.point;
      default:
        throw Refused();
    }
  }
  void Pay(AssetGroup group, std::int32_t price) const {
    std::int32_t& balance = Balance(group);
    if (price < 0 || balance < price) throw Refused();
    balance -= price;
  }
  /// The progress kept for the player's language.
  auto FindProgress(std::int32_t drama, std::int32_t episode, std::int32_t slot) const {
    return std::find_if(account.progress.begin(), account.progress.end(), [&](const ProgressRecord& record) {
      return record.drama_id == drama && record.episode_id == episode && record.save_slot == slot &&
             record.language_id == account.status.lang;
    });
  }
};

constexpr std::int32_t FullTickets = 5, TicketWait = 3600, VideoWait = 300, DailyRubies = 5,
                       ChapterRubies = 2, VideoRubies = 3;

void LogIn(Turn& turn) {
  const std::int32_t today = Now() / (24 * 60 * 60);
  Wallet bonus;
  if (std::exchange(turn.account.lastBonusDay, today) != today) bonus.ruby = DailyRubies;
  turn.account.status.ruby += bonus.ruby;
  turn.Answer(LoginBonus{bonus});
}

void TakeAnalytics(Turn& turn) {
  const auto records = Json::parse(turn.Read<AnalyticsCommand>().json.value_or(""));
  std::vector<std::string> ids;
  for (const Json& record : records.at("list")) ids.push_back(record.at("id").get<std::string>());
  turn.Answer(ids);
}

void DescribeStory(Turn& turn) {
  auto story = turn.Catalogue<DramaInfo>("020001");
  if (const StoryFiles::File* manifest = turn.game.files.FindByName("manifest.xml")) {
    const ResourceFileEntry entry = turn.game.files.Describe(*manifest);
    story.manifest_list = {
        DramaPackageInfo{.drama_id = story.drama_id, .url = entry.url, .hash = entry.hash, .key = entry.key}};
  }
  turn.Answer(story);
}

void ListFiles(Turn& turn) {
  const std::vector<std::string> wanted = Present(turn.Read<ResourcesListCommand>().hash_list);
  std::vector<ResourceFileEntry> entries;
  for (const std::string& hash : wanted) {
    const auto& files = turn.game.files.files;
    const auto file =
        std::find_if(files.begin(), files.end(), [&](const auto& file) { return file.hash == hash; });
    if (file != files.end()) entries.push_back(turn.game.files.Describe(*file));
  }
  turn.Answer(entries);
}

void SaveProgress(Turn& turn) {
  const auto save = turn.Read<SaveProgressCommand>();
  const ProgressRecord record{.drama_id = Number(save.drama_id),
                              .episode_id = Number(save.episode_id),
                              .story_id = Number(save.story_id),
                              .language_id = turn.account.status.lang,
                              .chapter_id = Number(save.chapter_id),
                              .command_id = Number(save.command_id),
                              .save_slot = Number(save.save_slot),
                              .point = Number(save.point),
                              .data = save.data};
  const auto found = turn.FindProgress(record.drama_id, record.episode_id, record.save_slot);
  if (found != turn.account.progress.end()) {
    *found = record;
  } else {
    turn.account.progress.push_back(record);
  }
}

void ListProgress(Turn& turn) {
  const auto command = turn.Read<EpisodeProgressListCommand>();
  std::vector<ProgressRecord> records = turn.account.progress;
  std::erase_if(records, [&](const ProgressRecord& record) {
    return record.drama_id != Number(command.drama_id) ||
           (command.episode_id && record.episode_id != Number(command.episode_id));
  });
  turn.Answer(records);
}

void ForgetProgress(Turn& turn) {
  const auto command = turn.Read<ResetGameProgressCommand>();
  const auto found =
      turn.FindProgress(Number(command.drama_id), Number(command.episode_id), Number(command.save_slot));
  if (found != turn.account.progress.end()) turn.account.progress.erase(found);
}

/// An episode costs a ticket when it is begun.
void OpenChapter(Turn& turn) {
  const auto command = turn.Read<Command050008>();
  const auto found =
      turn.FindProgress(Number(command.drama_id), Number(command.episode_id), Number(command.save_slot));
  if (found != turn.account.progress.end()) return;
  turn.Pay(AssetGroup::Ticket, 1);
  std::int32_t& refill = turn.account.status.free_ticket_time_stamp;
  if (refill == 0) refill = Now() + TicketWait;
}

void RefillTickets(Turn& turn) {
  UserStatus& status = turn.account.status;
  const bool isDue = status.free_ticket_time_stamp != 0 && Now() >= status.free_ticket_time_stamp;
  if (isDue) {
    status.ticket = std::max(status.ticket, FullTickets);
    status.free_ticket_time_stamp = 0;
  }
  turn.Answer(isDue);
}

void KeepNickname(Turn& turn) {
  const auto command = turn.Read<NicknameCommand>();
  const std::int32_t drama = Number(command.drama_id);
  std::erase_if(turn.account.nicknames,
                [&](const DramaNickname& nickname) { return nickname.drama_id == drama; });
  turn.account.nicknames.push_back({.drama_id = drama, .nickname = command.nickname});
}

/// Each chapter pays once.
void EndChapter(Turn& turn) {
  const auto command = turn.Read<EndChapterCommand>();
  const std::string chapter = command.episode_id.value_or("") + "/" + command.chapter_id.value_or("");
  auto& finished = turn.account.finishedChapters;
  if (std::find(finished.begin(), finished.end(), chapter) != finished.end()) return;
  finished.push_back(chapter);
  turn.account.status.ruby += ChapterRubies;
  turn.Answer(ChapterEndBonus{BonusAmount{.ruby = ChapterRubies}});
}

void RewardVideo(Turn& turn) {
  UserStatus& status = turn.account.status;
  const bool isDue = Now() >= status.video_bonus_time_stamp;
  if (isDue) {
    status.ruby += VideoRubies;
    status.video_bonus_time_stamp = Now() + VideoWait;
  }
  turn.Answer(isDue);
}

void Exchange(Turn& turn) {
  const auto command = turn.Read<ExchangeCommand>();
  for (const ExchangeItem& offer : turn.Catalogue<std::vector<ExchangeItem>>("060002")) {
    if (offer.asset_id != Number(command.asset_id) ||
        offer.ex_asset_num != Number(command.exchange_asset_num))
      continue;
    turn.Pay(offer.ex_asset_group_id, offer.ex_asset_num);
    turn.Balance(offer.asset_group_id) += offer.asset_num;
    return;
  }
  throw Refused();
}

void TellTexts(Turn& turn) {
  const std::int32_t number = Number(turn.Read<I18nCommand>().language_id);
  for (const LanguageEntry& language : turn.Catalogue<std::vector<LanguageEntry>>("070001")) {
    if (language.id != number) continue;
    std::ifstream file(AssetPath("texts/" + language.iso.value_or("") + ".txt"));
    std::vector<std::optional<I18nEntry>> entries;
    constexpr std::string_view separator = " = ";
    for (std::string line; std::getline(file, line);) {
      const std::size_t middle = line.find(separator);
      if (middle != std::string::npos) {
        entries.push_back(I18nEntry{line.substr(0, middle), line.substr(middle + separator.size())});
      }
    }
    return turn.Answer(I18nTable{.language_id = number, .version = language.version, .i18n = entries});
  }
  throw Refused();
}

void ListProducts(Turn& turn) {
  const auto command = turn.Read<LocalProductsCommand>();
  auto products = turn.Catalogue<std::vector<PurchasedLocalProduct>>("080001");
  std::erase_if(products, [&](const PurchasedLocalProduct& product) {
    return product.drama_id != Number(command.drama_id) ||
           (command.episode_id != "0" && product.episode_id != Number(command.episode_id));
  });
  for (PurchasedLocalProduct& product : products) {
    const auto& bought = turn.account.products;
    product.purchased_num =
        static_cast<std::int32_t>(std::count(bought.begin(), bought.end(), product.product_key));
  }
  turn.Answer(products);
}

void BuyProduct(Turn& turn) {
  const auto command = turn.Read<LocalPurchaseCommand>();
  const std::int32_t count = Number(command.product_num);
  for (const PurchasedLocalProduct& product : turn.Catalogue<std::vector<PurchasedLocalProduct>>("080001")) {
    if (product.product_key != command.product_key) continue;
    if (count < 1 || count > 100) throw Refused();
    turn.Pay(AssetGroup::Ruby, product.ruby_price * count);
    turn.Pay(AssetGroup::Ticket, product.ticket_price * count);
    turn.account.products.insert(turn.account.products.end(), count, *product.product_key);
    return;
  }
  throw Refused();
}

void PlayMinigame(Turn& turn) {
  const std::int32_t prize = Random().Below(0, 4);
  turn.account.status.point += prize * 10;
  turn.Answer(MinigameResult{.point = prize * 10, .prize = prize, .is_available = true});
}

void RewardMinigame(Turn& turn) {
  turn.account.status.point += 10;
  turn.Answer(MinigamePoints{10});
}

const std::map<std::string_view, void (*)(Turn&)> Commands{
    {"010001", LogIn},
    {"011002", TakeAnalytics},
    {"013001", PlayMinigame},
    {"013002", RewardMinigame},
    {"020001", DescribeStory},
    {"020002", ListFiles},
    {"050001", [](Turn& turn) { turn.Answer(turn.account.status); }},
    {"050004", SaveProgress},
    {"050005", ListProgress},
    {"050006", ForgetProgress},
    {"050007",
     [](Turn& turn) { turn.account.status.lang = Number(turn.Read<SetLanguageCommand>().language_id); }},
    {"050008", OpenChapter},
    {"050011", RefillTickets},
    {"050014", [](Turn& turn) { turn.Answer(turn.account.nicknames); }},
    {"050015", KeepNickname},
    {"050017", EndChapter},
    {"050018", RewardVideo},
    {"060004", Exchange},
    {"070002", TellTexts},
    {"080001", ListProducts},
    {"080002", BuyProduct},
};

/// Enough of any command to know which it is.
struct AnyCommand {
  Text id;
  static constexpr auto Fields() { return Members(Field{"id", &AnyCommand::id}); }
};

}  // namespace

Game::Game(const StoryFiles& files, std::filesystem::path accountsFile)
    : catalogue(ReadCatalogue()), files(files), accountsFile(std::move(accountsFile)) {
  if (const auto bytes = Files::Read(this->accountsFile)) {
    std::string error;
    for (Account& account : Decode<std::vector<Account>>(*bytes, error).value_or(std::vector<Account>())) {
      accounts[account.username] = std::move(account);
    }
  }
}

void Game::Save() {
  std::vector<Account> all;
  for (const auto& [name, account] : accounts) all.push_back(account);
  Files::Write(accountsFile, Encode(all), Files::Access::OwnerOnly);
}

Account* Game::SignIn(const std::string& username, const std::string& password) {
  const auto [found, isNew] = accounts.try_emplace(username);
  Account& account = found->second;
  if (isNew) {
    account.username = username;
    account.passwordDigest = Digest(password);
    account.status.identifier = std::to_string(accounts.size());
    Save();
  }
  return account.passwordDigest == Digest(password) ? &account : nullptr;
}

std::optional<Bytes> Game::Answer(Account& account, ByteView batch) {
  Account changed = account;
  std::vector<std::pair<std::string, Bytes>> answers;
  try {
    MessagePack::Reader in(batch);
    for (std::size_t count = in.Array(); count > 0; --count) {
      if (in.Nil()) continue;
      const std::size_t start = in.Position();
      in.Skip();
      const ByteView command = batch.subspan(start, in.Position() - start);
      Turn turn{*this, changed, Parse<AnyCommand>(command).id.value_or(""), command, answers};
      const auto handler = Commands.find(turn.code);
      const auto fixed = catalogue.find(turn.code);
      if (handler != Commands.end()) {
        handler->second(turn);
      } else if (fixed != catalogue.end()) {
        answers.push_back(*fixed);
      }
    }
  } catch (const std::exception&) {
    return std::nullopt;
  }
  account = std::move(changed);
  Save();

  MessagePack::Writer out;
  // Some calls want an array and some a map when there is nothing to say: an empty array serves both.
  if (answers.empty()) {
    out.Array(0);
    return out.Take();
  }
  out.Map(answers.size());
  Bytes body = out.Take();
  for (const auto& [code, value] : answers) {
    const Bytes key = Encode(code);
    body.insert(body.end(), key.begin(), key.end());
    body.insert(body.end(), value.begin(), value.end());
  }
  return body;
}

}  // namespace Plotvane::Demo
