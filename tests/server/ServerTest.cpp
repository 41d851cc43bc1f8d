// The local server keeps the reader's rubies.

#include <gtest/gtest.h>

#include "DemoServer.h"
#include "platform/files/Files.h"
#include "platform/files/LocalFileStore.h"
#include "records/Codec.h"
#include "records/Progress.h"
#include "records/Shop.h"
#include "server/Certificate.h"
#include "server/CommandContext.h"

namespace Plotvane::Demo {
namespace {

namespace fs = std::filesystem;

struct ServerTest : testing::Test {
  const TemporaryFolder folder;
  const fs::path accounts = folder.path / "accounts.dat";
  const StoryFiles files{.folder = SAMPLE_PACKAGE};

  std::unique_ptr<Game> Open() const {
    return std::make_unique<Game>(files, "https://localhost", "http://localhost", accounts);
  }
  static std::optional<Bytes> Buy(Game& game, Account& account) {
    using namespace Records;
    return game.HandleBatch(account, Encode(LocalPurchaseRequest{
                                         .localPurchaseCommand = LocalPurchaseCommand{.product_key = "glass",
                                                                                      .drama_id = "1",
                                                                                      .episode_id = "11",
                                                                                      .chapter_id = "1",
                                                                                      .product_num = "1"},
                                         .localProductsCommand = LocalProductsCommand{"1", "11"}}));
  }
};

TEST_F(ServerTest, WhatIsDoneIsKept) {
  auto game = Open();
  Account* account = game->SignIn("mia", "secret");
  ASSERT_TRUE(account);
  const int rubies = account->status.ruby;

  // Nothing can be written: neither a purchase nor a new player is accepted.
  const fs::path aside = accounts.native() + ".tmp";
  fs::create_directories(aside / "full");
  EXPECT_FALSE(Buy(*game, *account));
  EXPECT_EQ(account->status.ruby, rubies);
  EXPECT_FALSE(game->SignIn("tom", "secret"));
  EXPECT_EQ(Open()->SignIn("mia", "secret")->status.ruby, rubies);
  fs::remove_all(aside);

  ASSERT_TRUE(Buy(*game, *account));
  EXPECT_LT(account->status.ruby, rubies);
  const int left = account->status.ruby;
  fs::resize_file(accounts, fs::file_size(accounts) - 1);
  game = Open();
  account = game->SignIn("mia", "secret");
  ASSERT_TRUE(account);
  EXPECT_EQ(account->status.ruby, left) << "the copy knows of the last purchase";
}

TEST_F(ServerTest, AccountsThatCantBeReadAreNotReplaced) {
  Open()->SignIn("mia", "secret");
  for (const fs::path& file : {accounts, LocalFileStore::BackupOf(accounts)}) {
    Bytes bytes = Files::Read(file).value();
    for (const std::uint8_t first : {0x00, 0x90, 0xC0}) {
      bytes[0] = first;
      ASSERT_FALSE(Files::Write(file, bytes));
      if (file == accounts) continue;  // the copy is still there
      EXPECT_THROW(Open(), std::runtime_error) << int(first);
    }
    EXPECT_EQ(Files::Read(file), bytes);
  }

  // As older servers wrote them.
  fs::remove(LocalFileStore::BackupOf(accounts));
  ASSERT_FALSE(Files::Write(accounts, Records::Encode(std::vector<Account>{{.username = "ida"}})));
  EXPECT_FALSE(Open()->SignIn("ida", "a password that is not hers"));
}

TEST_F(ServerTest, NobodyWaitsLongerBecauseTheClockWasAhead) {
  const auto game = Open();
  Account account;
  account.status.ticket = 0;
  const auto refill = [&](int wait) {
    account.status.free_ticket_time_stamp = CommandContext::Now() + wait;
    EXPECT_TRUE(game->HandleBatch(account, Encode(Records::Request050011())));
    return account.status.ticket;
  };
  EXPECT_EQ(refill(CommandContext::TicketRefillSeconds - 10), 0);
  EXPECT_EQ(refill(CommandContext::TicketRefillSeconds + 7200), 5);
}

TEST_F(ServerTest, WhatTheCatalogueLacksIsRefused) {
  const auto game = Open();
  Account account;
  std::vector<std::pair<std::string, Bytes>> answers;
  const CommandContext context{*game, account, "010003", {}, answers};
  EXPECT_FALSE(context.ReadCatalog<Records::Pairs<Records::Text>>("links").empty());
  EXPECT_THROW(context.ReadCatalog<Records::Pairs<Records::Text>>("of a newer version"), Refused);
}

TEST(DemoServerTest, HasOneCertificateForEver) {
  const TemporaryFolder folder;
  const auto read = [&] { return Files::Read(Certificate::LoadOrCreate(folder.path).file); };
  const auto first = read();
  ASSERT_TRUE(first);
  EXPECT_EQ(read(), first) << "a game that is open knows no other";
}

TEST(DemoServerTest, AnswersAlsoWhenNobodyReadsWhatItPrints) {
  DemoServer server;
  httplib::SSLClient player("localhost", std::stoi(server.url.substr(server.url.rfind(':') + 1)));
  player.enable_server_certificate_verification(false);
  player.set_keep_alive(true);
  const std::string page = "/files/" + std::string(4000, 'a');
  for (int i = 0; i < 40; ++i) ASSERT_TRUE(player.Get(page)) << i;
}

TEST(DemoServerTest, StrangersCantTellItWhatToDoNorEndIt) {
  DemoServer server;
  httplib::SSLClient stranger("localhost", std::stoi(server.url.substr(server.url.rfind(':') + 1)));
  stranger.enable_server_certificate_verification(false);
  EXPECT_EQ(stranger.Get("/control/log")->status, 403);
  EXPECT_EQ(stranger.Post("/control/balances?rubies=1000")->status, 403);
  EXPECT_EQ(fs::status(server.SettingsFile()).permissions(), fs::perms::owner_read | fs::perms::owner_write);

  const std::string nested(800000, '\x91');
  EXPECT_TRUE(stranger.Post("/api", nested, "application/x-msgpack"));
  EXPECT_EQ(server.CountInLog("api"), 1) << "it has gone";
  EXPECT_TRUE(stranger.Post("/api", "\x92\x90\x90", "application/x-msgpack"));
  EXPECT_EQ(server.CountInLog("[]"), 0) << "strangers could fill the log";
}

}  // namespace
}  // namespace Plotvane::Demo
