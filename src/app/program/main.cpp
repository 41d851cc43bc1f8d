// Opens the sample story in a window.

#include <cerrno>
#include <filesystem>
#include <iostream>
#include <string>

#include <fcntl.h>
#include <sys/file.h>

#include "api/DeviceId.h"
#include "api/DeviceInfo.h"
#include "app/ServerAccount.h"
#include "app/StorySession.h"
#include "base/Log.h"
#include "nodes/SceneNodes.h"
#include "platform/files/Folders.h"
#include "platform/files/LocalFileStore.h"
#include "platform/window/FrameLoop.h"
#include "resources/FileSystemResourceProvider.h"
#include "story/StoryRecords.h"

using namespace Plotvane;

namespace {

constexpr const char* Usage =
    "plotvane [--language en|ru|ja] [--new] [--server FILE]\n"
    "  --language   the language to read in; otherwise that of the system\n"
    "  --new        start from the beginning; otherwise the story goes on where you stopped\n"
    "  --server     settings of the server that keeps your rubies; without one they stay on this device\n"
    "Tap, click or press space to read on; Escape closes what is open.\n";

struct Wishes {
  std::string language;
  bool startsAnew = false;
  std::string server;
};

std::string LanguageOfSystem() {
  const std::string language = DeviceInfo::GetLanguage();
  return language == "ru" || language == "ja" ? language : "en";
}

/// The way to the game's server, and the reader's account there.
struct Connection {
  Connection(Scheduler& scheduler, const ApiSettings& settings, Settings& identity,
             const Drama::DramaData& drama)
      : http(scheduler, {.certificateAuthorityFile = settings.certificateAuthority}),
        client(scheduler, http, settings,
               {.username = DeviceId::GetOrCreateUuid(identity),
                .password = DeviceId::GetOrCreateGuid(identity),
                .appVersion = DeviceInfo::GetVersionName()}),
        account(scheduler, client, drama) {}

  HttpClient http;
  ApiClient client;
  ServerAccount account;
};

class Program : public FrameListener {
 public:
  Program(Window& window, Stage& stage, LocalSaveStore& saves, const Drama::DramaData& drama, bool startsAnew)
      : window(window), stage(stage), saves(saves), drama(drama), startsAnew(startsAnew) {}

  void Begin(Shop& shop, std::function<void(const SaveData&)> onProgress = {}) {
    session.emplace(stage, drama, saves, shop);
    session->onProgress = std::move(onProgress);
    startsAnew ? session->StartAnew() : session->Resume();
  }
  /// Reads without the server when it can't be had.
  void Begin(ServerAccount& account, const std::string& language, Shop& otherwise) {
    stage.view->SetBusy(true);
    const auto& save = saves.GetSaveData();
    account.SignIn(language, save ? save->episodeId : std::nullopt, [&](const std::string& error) {
      stage.view->SetBusy(false);
      if (!error.empty()) {
        Log::Warning("Reading without the server: " + error);
        return Begin(otherwise);
      }
      if (!saves.GetSaveData() && account.StoredSave()) saves.SetProgress(*account.StoredSave());
      Begin(account, [&account](const SaveData& reached) { account.Upload(reached); });
    });
  }

  void OnFrame(float seconds) override {
    stage.Step(seconds, window.CurrentInput());
    if (session) session->Step(seconds);
    stage.Draw();
  }
  void OnPause(bool paused) override { stage.SetPaused(paused); }

 private:
  Window& window;
  Stage& stage;
  LocalSaveStore& saves;
  const Drama::DramaData& drama;
  const bool startsAnew;
  std::optional<StorySession> session;
};

/// Two programs would overwrite each other's saves. The folder stays locked until this one ends.
bool IsOpenElsewhere(const std::filesystem::path& folder) {
  const int lock = open(folder.c_str(), O_RDONLY | O_CLOEXEC);
  return flock(lock, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

/// Returns what kept the story from being read.
std::string Read(const Wishes& wishes) {
  const Folders folders = Folders::OfUser();
  if (IsOpenElsewhere(folders.data)) return "Plotvane is open already";
  std::error_code error;
  const auto program = std::filesystem::read_symlink("/proc/self/exe", error);
  const auto folder = program.parent_path().parent_path() / "story" / wishes.language;
  RecordTypes types;
  RegisterStoryRecords(types);
  RegisterNodeDescriptions(types);
  const auto story = StorySession::Story::Read(folder, types);
  if (!story) return "There is no story in " + folder.string();

  std::string problem;
  const auto window = Window::Open({.title = "Plotvane", .width = 540, .height = 960}, problem);
  if (!window) return problem;
  FileSystemResourceProvider files(folder);
  LocalFileStore store(folders.data);
  const auto stage =
      Stage::Open(*window, {files, types, store},
                  {.language = wishes.language, .audible = true, .cacheFolder = folders.cache}, problem);
  if (!stage) return problem;

  Settings settings(folders.data / "settings");
  LocalSaveStore saves(stage->player.engine, store, types);
  saves.Load("", wishes.language);
  LocalShop localShop(settings, story->prices);
  std::optional<Connection> connection;
  const auto server = wishes.server.empty() ? std::nullopt : ApiSettings::Load(wishes.server);
  if (server) connection.emplace(stage->scheduler, *server, settings, story->drama);

  Program reading(*window, *stage, saves, story->drama, wishes.startsAnew);
  if (connection) {
    reading.Begin(connection->account, wishes.language, localShop);
  } else {
    reading.Begin(localShop);
  }
  FrameLoop(*window).Run(reading);
  return "";
}

}  // namespace

int main(int count, char** arguments) {
  Wishes wishes{LanguageOfSystem()};
  for (int i = 1; i < count; ++i) {
    const std::string word = arguments[i];
    const std::string value = i + 1 < count ? arguments[i + 1] : "";
    if (word == "--help") {
      std::cout << Usage;
      return 0;
    }
    if (word == "--new") {
      wishes.startsAnew = true;
    } else if (word == "--language" && (value == "en" || value == "ru" || value == "ja")) {
      wishes.language = value;
      ++i;
    } else if (word == "--server" && !value.empty()) {
      wishes.server = value;
      ++i;
    } else {
      std::cerr << Usage;
      return 2;
    }
  }
  const std::string problem = Read(wishes);
  if (problem.empty()) return 0;
  std::cerr << problem << "\n";
  return 1;
}
