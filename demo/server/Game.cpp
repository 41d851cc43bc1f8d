#include "Game.h"

#include <ctime>
#include <fstream>

#include <nlohmann/json.hpp>
#include <openssl/sha.h>

#include "Turn.h"
#include "platform/files/Files.h"

namespace Plotvane::Demo {

using namespace Records;
using namespace std::string_literals;

namespace {

using Catalogue = std::map<std::string, Bytes, std::less<>>;

/// "{server}" and "{pages}" in a text stand for the server's own addresses.
Catalogue ReadCatalogue(const std::string& url, const std::string& pagesUrl) {
  std::ifstream file(CATALOGUE_FILE);
  std::string text(std::istreambuf_iterator<char>(file), {});
  for (const auto& [mark, address] : {std::pair{"{server}"s, url}, {"{pages}"s, pagesUrl}}) {
    for (std::size_t at; (at = text.find(mark)) != text.npos;) text.replace(at, mark.size(), address);
  }
  Catalogue catalogue;
  const auto json = nlohmann::ordered_json::parse(text);
  for (const auto& [code, answer] : json.items())
    catalogue[code] = nlohmann::ordered_json::to_msgpack(answer);
  return catalogue;
}

std::string Digest(const std::string& text) {
  Bytes digest(SHA256_DIGEST_LENGTH);
  SHA256(AsBytes(text).data(), text.size(), digest.data());
  return ToBase64(digest);
}

void (*FindCommand(const std::string& code))(Turn&) {
  for (const Commands* commands : {&StoryCommands, &ProgressCommands, &MoneyCommands}) {
    const auto found = commands->find(code);
    if (found != commands->end()) return found->second;
  }
  return nullptr;
}

/// Enough of any command to know which it is.
struct AnyCommand {
  Text id;
  static constexpr auto Fields() { return Members(Field{"id", &AnyCommand::id}); }
};

}  // namespace

std::string Account::Balances() const {
  return std::to_string(status.point) + " points, " + std::to_string(status.ticket) + " tickets, " +
         std::to_string(status.ruby) + " rubies";
}

Game::Game(const StoryFiles& files, const std::string& url, const std::string& pagesUrl,
           std::filesystem::path accountsFile)
    : catalogue(ReadCatalogue(url, pagesUrl)), files(files), accountsFile(std::move(accountsFile)) {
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

void Game::SetBalances(std::int32_t points, std::int32_t tickets, std::int32_t rubies) {
  for (auto& [name, account] : accounts) {
    account.status.point = points;
    account.status.ticket = tickets;
    account.status.ruby = rubies;
  }
  Save();
}

void Game::SetTicketWait(std::int32_t seconds) {
  for (auto& [name, account] : accounts) account.status.free_ticket_time_stamp = Turn::Now() + seconds;
  Save();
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
      Turn turn{*this, changed, Turn::Parse<AnyCommand>(command).id.value_or(""), command, answers};
      const auto fixed = catalogue.find(turn.code);
      if (const auto act = FindCommand(turn.code)) {
        act(turn);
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

// --- What all commands use

std::int32_t Turn::Number(const Text& text) {
  try {
    return std::stoi(text.value());
  } catch (const std::exception&) {
    throw Refused();
  }
}

std::int32_t Turn::Now() {
  return static_cast<std::int32_t>(std::time(nullptr));
}

std::int32_t& Turn::Balance(AssetGroup group) const {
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

void Turn::Pay(AssetGroup group, std::int32_t price) const {
  std::int32_t& balance = Balance(group);
  if (price < 0 || balance < price) throw Refused();
  balance -= price;
  std::int32_t& refill = account.status.free_ticket_time_stamp;
  if (group == AssetGroup::Ticket && price > 0 && refill == 0) refill = Now() + TicketWait;
}

}  // namespace Plotvane::Demo
