#include <algorithm>
#include <fstream>
#include <iostream>

#include "Options.h"
#include "PlayChapter.h"

int main(int count, char** arguments) {
  const std::vector<std::string> words(arguments + 1, arguments + count);
  if (std::ranges::find(words, "--help") != words.end()) {
    std::cout << Options::Usage;
    return 0;
  }
  std::string error;
  auto options = Options::Parse(words, error);
  if (!options) {
    std::cerr << "storyrun: " << error << "\n" << Options::Usage;
    return 2;
  }
  std::optional<Script> script;
  if (options->script) {
    std::ifstream file(*options->script);
    if (!file) error = "can't be read";
    if (file) script = Script::Read(file, error);
    if (!script) {
      std::cerr << "storyrun: " << options->script->string() << ": " << error << "\n";
      return 2;
    }
  }

  error = PlayChapter(*options, script, std::cout);
  if (error.empty()) return 0;
  std::cerr << "storyrun: " << error << "\n";
  return 1;
}
