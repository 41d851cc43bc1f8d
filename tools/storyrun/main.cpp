#include <fstream>
#include <iostream>

#include "Options.h"
#include "Reading.h"

int main(int count, char** arguments) {
  std::string error;
  auto options = Options::Parse({arguments + 1, arguments + count}, error);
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

  error = Read(*options, script, std::cout);
  if (error.empty()) return 0;
  std::cerr << "storyrun: " << error << "\n";
  return 1;
}
