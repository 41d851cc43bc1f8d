// Tests of the local game server in demo/server.

#include <gtest/gtest.h>
#include <httplib.h>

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

// Gives a test its own accounts file in a temporary folder. A second call of CreateGame starts a
// new game on the same file, which is how the tests imitate a restart of the server.
struct GameTest : testing::Test {
  const TemporaryFolder folder;
  const fs::path accountsFile = folder.path / "accounts.dat";
  const StoryFiles files{.folder = SAMPLE_PACKAGE};

  std::unique_ptr<Game> CreateGame() const {
    return std::make_unique<Game>(files, "https://localhost", "http://localhost", accountsFile);
  }
  // Sends the purchase and a query of the bought products as one batch. The tests take an empty
  // result as a failed purchase.
  static std::optional<Bytes> BuyPremiumOption(Game& game, Account& account) {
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

TEST_F(GameTest, RecoversFromFailedWritesAndCorruptAccountsFile) {
  auto game = CreateGame();
  Account* account = game->SignIn("mia", "secret");
  ASSERT_TRUE(account);
  const int rubies = account->status.ruby;

  // A folder with the name of the temporary file makes writing the accounts fail.
  const fs::path temporaryFile = accountsFile.native() + ".tmp";
  // The subfolder keeps the folder non-empty, so that a plain remove or a rename over it fails as
  // well.
  fs::create_directories(temporaryFile / "subfolder");
  EXPECT_FALSE(BuyPremiumOption(*game, *account));
  // The price must not stay deducted in memory when the purchase couldn't be saved.
  EXPECT_EQ(account->status.ruby, rubies);
  EXPECT_FALSE(game->SignIn("tom", "secret")) << "a new account can't be saved";
  // A new game reads the accounts from disk, so this shows that the failed writes left the old
  // file readable.
  EXPECT_EQ(CreateGame()->SignIn("mia", "secret")->status.ruby, rubies);
  fs::remove_all(temporaryFile);

  ASSERT_TRUE(BuyPremiumOption(*game, *account));
  const int rubiesAfterPurchase = account->status.ruby;
  EXPECT_LT(rubiesAfterPurchase, rubies);
  // Cutting off the last byte damages only the main file. The new game then has to take the
  // accounts from the backup.
  fs::resize_file(accountsFile, fs::file_size(accountsFile) - 1);
  game = CreateGame();
  // The old pointer came from the game that was just replaced, so the account must be fetched
  // again.
  account = game->SignIn("mia", "secret");
  ASSERT_TRUE(account);
  EXPECT_EQ(account->status.ruby, rubiesAfterPurchase) << "the backup must include the last purchase";
}

TEST_F(GameTest, FailsInsteadOfOverwritingCorruptAccounts) {
  CreateGame()->SignIn("mia", "secret");
  // The main file comes first and stays corrupt after its round. When the backup is corrupted in
  // the second round, the game therefore has no readable file left and must refuse to start.
  for (const fs::path& file : {accountsFile, LocalFileStore::BackupOf(accountsFile)}) {
    // One sign-in must have created both files, as value() fails for a missing one.
    Bytes bytes = Files::Read(file).value();
    for (const std::uint8_t firstByte : {0x00, 0x90, 0xC0}) {
      bytes[0] = firstByte;
      ASSERT_FALSE(Files::Write(file, bytes));
      // While only the main file is corrupt, the server reads the backup.
      if (file == accountsFile) continue;
      EXPECT_THROW(CreateGame(), std::runtime_error) << "first byte " << int(firstByte);
    }
    // `bytes` holds the content written last, so in the backup's round this compares the file with
    // its state before the last game was created.
    EXPECT_EQ(Files::Read(file), bytes) << "the server must not change the file";
  }
}

TEST_F(GameTest, ReadsAccountsWithoutChecksum) {
  // Writes the bare encoded list, without anything that the server adds when it saves the accounts
  // itself.
  ASSERT_FALSE(Files::Write(accountsFile, Records::Encode(std::vector<Account>{{.username = "ida"}})));
  // An unknown name would be registered with whatever password it brings, as happens with "mia" in
  // the other tests. A refusal therefore proves that "ida" was read from the file.
  EXPECT_FALSE(CreateGame()->SignIn("ida", "wrong password")) << "the account must exist already";
}

TEST_F(GameTest, RefillsTicketsIfStoredRefillTimeIsTooFarInFuture) {
  const auto game = CreateGame();
  Account account;
  account.status.ticket = 0;
  // Stores a refill time that lies the given number of seconds ahead, sends a request and returns
  // the tickets afterwards. The account is shared, so the second call starts with the 0 tickets
  // left by the first.
  const auto requestRefill = [&](int secondsLeft) {
    account.status.free_ticket_time_stamp = CommandContext::Now() + secondsLeft;
    EXPECT_TRUE(game->HandleBatch(account, Encode(Records::Request050011())));
    return account.status.ticket;
  };
  // A wait of ten seconds less than the full refill period is plausible, so no tickets are granted
  // yet. The next call stores a time two hours beyond the longest possible wait, which must count
  // as due.
  EXPECT_EQ(requestRefill(CommandContext::TicketRefillSeconds - 10), 0);
  EXPECT_EQ(requestRefill(CommandContext::TicketRefillSeconds + 7200), 5)
      << "the time was stored while the clock was ahead";
}

TEST_F(GameTest, GrantsBonusOncePerChapterAndNoneForUnknownChapters) {
  const auto game = CreateGame();
  Account account;
  const int rubies = account.status.ruby;
  // Returns the rubies gained since the start of the test, not those of this call. A result that
  // stays at 2 thus means that the later calls added nothing.
  const auto endChapter = [&](const char* episode, const char* chapter) {
    const Records::EndChapterRequest request{
        .endChapterCommand = Records::EndChapterCommand{"1", episode, chapter}, .saveProgressCommand = {}};
    EXPECT_TRUE(game->HandleBatch(account, Encode(request)));
    return account.status.ruby - rubies;
  };
  EXPECT_EQ(endChapter("11", "1"), 2);
  // The first pair repeats the rewarded chapter and "01" is another spelling of it, which must not
  // earn a second bonus. The other pairs name a chapter or an episode that doesn't exist. All of
  // these requests still succeed.
  for (const auto& [episode, chapter] :
       {std::pair{"11", "1"}, {"11", "01"}, {"11", "0"}, {"11", "99"}, {"99", "1"}})
    EXPECT_EQ(endChapter(episode, chapter), 2) << "episode " << episode << ", chapter " << chapter;
}

TEST_F(GameTest, RefusesCommandIfCatalogEntryIsMissing) {
  const auto game = CreateGame();
  Account account;
  std::vector<std::pair<std::string, Bytes>> responses;
  const CommandContext context{*game, account, "010003", {}, responses};
  // Reading an existing entry first shows that the catalog itself is available, so the exception
  // below is due to the missing entry.
  EXPECT_FALSE(context.ReadCatalog<Records::Pairs<Records::OptionalText>>("links").empty());
  EXPECT_THROW(context.ReadCatalog<Records::Pairs<Records::OptionalText>>("missing entry"), CommandRefused);
}

TEST(StoryFilesTest, IgnoresSymlinksToFilesOutsideFolder) {
  const TemporaryFolder folder;
  const fs::path secret = folder.path / "secret", package = folder.path / "package";
  ASSERT_FALSE(Files::Write(secret, AsBytes("secret")));
  ASSERT_FALSE(Files::Write(package / "media" / "file", AsBytes("content")));
  fs::create_symlink(secret, package / "link");
  // This link leads to the parent of the package, so "folder-link/secret" would reach the secret
  // through a folder rather than through a linked file.
  fs::create_directory_symlink(folder.path, package / "folder-link");
  fs::create_directory_symlink(package, folder.path / "link-to-package");

  // The folder itself may be a link: its path comes from the command line.
  for (const fs::path& root : {package, folder.path / "link-to-package"}) {
    const StoryFiles files{.folder = root};
    // Without this check the refusals below would also pass if the root itself were rejected.
    EXPECT_TRUE(files.FindByName("media/file"));
    // The last name is an absolute path. Joining it to the root with the operator / of fs::path
    // would discard the root.
    for (const std::string& name :
         {std::string("link"), std::string("folder-link/secret"), std::string("../secret"), secret.native()})
      EXPECT_FALSE(files.FindByName(name)) << name;
  }
}

TEST(CertificateTest, ReusesStoredCertificate) {
  const TemporaryFolder folder;
  const auto loadCertificate = [&] { return Files::Read(Certificate::LoadOrCreate(folder.path).file); };
  const auto first = loadCertificate();
  // Two failed reads could compare equal below, so the first one must have succeeded.
  ASSERT_TRUE(first);
  EXPECT_EQ(loadCertificate(), first) << "a running game trusts only the certificate that it has loaded";
}

/// Returns a client that accepts any certificate and doesn't know the control secret.
std::unique_ptr<httplib::SSLClient> CreateClient(const DemoServer& server) {
  // Takes the digits after the last colon: a URL that ends in ":8443" gives port 8443.
  const int port = std::stoi(server.url.substr(server.url.rfind(':') + 1));
  auto client = std::make_unique<httplib::SSLClient>("localhost", port);
  client->enable_server_certificate_verification(false);
  return client;
}

TEST(DemoServerTest, DoesNotBlockIfOutputIsNeverRead) {
  const DemoServer server;
  const auto client = CreateClient(server);
  client->set_keep_alive(true);
  // If the server printed its requests, these would fill the pipe and block it.
  const std::string longPath = "/files/" + std::string(4000, 'a');
  // Forty paths of about 4,000 characters make some 160,000 characters, more than the 64 KiB that
  // a pipe holds by default on Linux. The status doesn't matter here, as any response proves that
  // the server is still running.
  for (int i = 0; i < 40; ++i) ASSERT_TRUE(client->Get(longPath)) << "request " << i;
}

TEST(DemoServerTest, RefusesControlRequestsWithoutSecret) {
  const DemoServer server;
  const auto client = CreateClient(server);
  EXPECT_EQ(client->Get("/control/log")->status, 403);
  EXPECT_EQ(client->Post("/control/balances?rubies=1000")->status, 403);
  // The permissions are compared as a whole, so a single additional bit for the group or for
  // others fails the test.
  EXPECT_EQ(fs::status(server.SettingsFile()).permissions(), fs::perms::owner_read | fs::perms::owner_write)
      << "the settings contain the secret";
}

TEST(DemoServerTest, RejectsDefaultClientSecret) {
  const DemoServer server;
  const auto client = CreateClient(server);
  const httplib::Params login{{"client_id", "2"},
                              {"client_secret", "sample"},  // the one that ships with the game
                              {"grant_type", "password"},
                              {"username", "mia"},
                              {"password", "secret"}};
  // The expected error is the OAuth code for a client that failed to authenticate, so a complaint
  // about the user name or password would not pass.
  EXPECT_EQ(client->Post("/token", login)->body, R"({"error":"invalid_client"})");
}

TEST(DemoServerTest, RejectsRangeRequests) {
  const DemoServer server;
  const auto client = CreateClient(server);
  // Each of the three ranges runs from byte 0 to the end, so a server that honoured them would
  // send the whole file three times.
  EXPECT_EQ(client->Get("/files/en.xml", {{"Range", "bytes=0-,0-,0-"}})->status, 403);
}

TEST(DemoServerTest, RejectsUnauthorizedRequestsWithoutCrashOrLogEntry) {
  DemoServer server;
  const auto client = CreateClient(server);
  // In MessagePack this byte starts an array with one element, so the body nests 800,000 arrays. A
  // decoder that recurses without a limit would exhaust its stack.
  const std::string nestedArrays(800000, '\x91');
  EXPECT_TRUE(client->Post("/api", nestedArrays, "application/x-msgpack"));
  EXPECT_EQ(server.CountInLog("api"), 1) << "the server must not crash";
  // This body is an array of two empty arrays. If the server logged the content of such a request,
  // "[]" would appear in the log.
  EXPECT_TRUE(client->Post("/api", "\x92\x90\x90", "application/x-msgpack"));
  EXPECT_EQ(server.CountInLog("[]"), 0) << "anybody could fill the disk with log entries";
}

}  // namespace
}  // namespace Plotvane::Demo
