#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "StoryFiles.h"
#include "base/Codecs.h"
#include "records/Progress.h"

namespace Plotvane::Demo {

/// What the server remembers of a player.
struct Account {
  std::string username, passwordDigest;
  Records::UserStatus status{.point = 200, .ticket = 5, .ruby = 30, .lang = 1};
  std::int32_t lastBonusDay = 0;
  std::vector<Records::ProgressRecord> progress;
  std::vector<Records::DramaNickname> nicknames;
  std::vector<std::string> products, finishedChapters;

  static constexpr auto Fields() {
    return Members(Field{"username", &Account::username}, Field{"passwordDigest", &Account::passwordDigest},
                   Field{"status", &Account::status}, Field{"lastBonusDay", &Account::lastBonusDay},
                   Field{"progress", &Account::progress}, Field{"nicknames", &Account::nicknames},
                   Field{"products", &Account::products},
                   Field{"finishedChapters", &Account::finishedChapters});
  }
};

/// The rules of the game's server: who plays, and what each command of a batch does and answers.
class Game {
 public:
  /// Accounts are kept in one file.
  Game(const StoryFiles& files, std::filesystem::path accountsFile);

  /// The account of these credentials, which the first sign-in makes; null when the password is another one.
  Account* SignIn(const std::string& username, const std::string& password);

  /// The answer to a batch. None when a command is refused or damaged; nothing has changed then.
  std::optional<Bytes> Answer(Account& account, ByteView batch);

  /// What the server answers whoever asks, by command code.
  const std::map<std::string, Bytes, std::less<>> catalogue;
  const StoryFiles& files;

 private:
  void Save();

  const std::filesystem::path accountsFile;
  std::map<std::string, Account> accounts;
};

}  // namespace Plotvane::Demo
