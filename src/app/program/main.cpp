// Opens the sample story in a window.

#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <string>

#include "app/OfflineSession.h"
#include "nodes/SceneNodes.h"
#include "platform/files/Folders.h"
#include "platform/window/FrameLoop.h"
#include "resources/FileSystemResourceProvider.h"
#include "resources/LocalFileStore.h"
#include "story/StoryRecords.h"

using namespace Plotvane;

namespace {

constexpr const char* Usage =
    "plotvane [--language en|ru|ja] [--new]\n"
    "  --language   the language to read in; otherwise that of the system\n"
    "  --new        start from the beginning; otherwise the story goes on where you stopped\n"
    "Tap, click or press space to read on; Escape closes what is open.\n";

struct Wishes {
  std::string language;
  bool startsAnew = false;
};

std::string LanguageOfSystem() {
  const char* locale = std::getenv("LANG");
  const std::string language = locale ? std::string(locale).substr(0, 2) : "";
  return language == "ru" || language == "ja" ? language : "en";
}

class Program : public FrameListener {
 public:
  Program(Window& window, Theatre& theatre, OfflineSession& session)
      : window(window), theatre(theatre), session(session) {}

  void OnFrame(float seconds) override {
    theatre.Step(seconds, window.CurrentInput());
    session.Step(seconds);
    theatre.Draw();
  }
  void OnPause(bool paused) override { theatre.SetPaused(paused); }

 private:
  Window& window;
  Theatre& theatre;
  OfflineSession& session;
};

/// Returns what kept the story from being read.
std::string Read(const Wishes& wishes) {
  std::error_code error;
  const auto program = std::filesystem::read_symlink("/proc/self/exe", error);
  const auto folder = program.parent_path().parent_path() / "story" / wishes.language;
  RecordTypes types;
  RegisterStoryRecords(types);
  RegisterNodeDescriptions(types);
  auto story = OfflineSession::Story::Read(folder, types);
  if (!story) return "There is no story in " + folder.string();

  std::string problem;
  const auto window = Window::Open({.title = "Plotvane", .width = 540, .height = 960}, problem);
  if (!window) return problem;
  FileSystemResourceProvider files(folder);
  const Folders folders = Folders::OfUser();
  LocalFileStore store(folders.data);
  const auto theatre =
      Theatre::Open(*window, {files, types, store}, {.language = wishes.language, .audible = true}, problem);
  if (!theatre) return problem;

  Settings settings(folders.data / "settings");
  LocalSaveStore saves(theatre->player.engine, store, types);
  saves.Load("", wishes.language);
  OfflineSession session(*theatre, std::move(*story), saves, settings);
  wishes.startsAnew ? session.StartAnew() : session.Resume();
  Program listener(*window, *theatre, session);
  FrameLoop(*window).Run(listener);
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
