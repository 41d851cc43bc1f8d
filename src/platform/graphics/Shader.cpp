#include "platform/graphics/Shader.h"

#include <algorithm>
#include <cstdio>
#include <sstream>

#include "base/Log.h"
#include "platform/graphics/ShaderProgram.h"

namespace Plotvane {

Shader::Shader(std::string fileName, const std::string& text, const ReadFile& read) {
  files.push_back(std::move(fileName));
  AddText(0, text, read);
}

Shader::~Shader() = default;

void Shader::AddText(std::size_t file, const std::string& text, const ReadFile& read) {
  source += "#line 1 " + std::to_string(file) + "\n";
  std::istringstream lines(text);
  int number = 0;
  for (std::string line; std::getline(lines, line);) {
    ++number;
    std::istringstream words(line);
    std::string first, second, name;
    words >> first >> second;

    if (first == "#include" && second.size() > 2 && files.size() < 16) {
      const std::string included = second.substr(1, second.size() - 2);
      if (std::find(files.begin(), files.end(), included) == files.end()) {
        files.push_back(included);
        AddText(files.size() - 1, read(included), read);
      }
      source += "#line " + std::to_string(number + 1) + " " + std::to_string(file) + "\n";
      continue;
    }
    if (first == "#pragma" && second == "keywords") {
      while (words >> name && keywords.size() < 32) keywords.emplace_back(std::string_view(name), name);
    } else if (first == "#pragma" && second == "default" && words >> name) {
      Vec4 value;
      words >> value.x >> value.y >> value.z >> value.w;
      defaults.push_back({std::string_view(name), value});
    } else if (first == "uniform") {
      const std::size_t type = line.find("sampler2D ");
      if (type != std::string::npos) {
        const std::string rest = line.substr(type + 10);
        textures.emplace_back(std::string_view(rest).substr(0, rest.find_first_of(" ;")));
      }
    }
    source += line + "\n";
  }
}

bool Shader::HasTexture(PropertyId name) const {
  return std::find(textures.begin(), textures.end(), name) != textures.end();
}

const ShaderProgram* Shader::Program(const std::vector<PropertyId>& enabledKeywords) const {
  unsigned variant = 0;
  for (std::size_t i = 0; i < keywords.size(); ++i) {
    const auto enabled = std::find(enabledKeywords.begin(), enabledKeywords.end(), keywords[i].first);
    if (enabled != enabledKeywords.end()) variant |= 1U << i;
  }

  std::unique_ptr<ShaderProgram>& program = programs[variant];
  if (!program) {
    // A shader that wants more of its textures says so. Mesa's llvmpipe has a fast way for simple ones that
    // do, and is wrong there about all that do more than to show a texture.
    std::string head = "precision highp float;\nprecision highp int;\nprecision mediump sampler2D;\n";
    for (std::size_t i = 0; i < keywords.size(); ++i) {
      if (variant >> i & 1U) head += "#define " + keywords[i].second + " 1\n";
    }
    const std::string version = "#version 300 es\n";
    std::string message;
    program =
        std::make_unique<ShaderProgram>(version + "#define VERTEX 1\n" + head + source,
                                        version + "#define FRAGMENT 1\n" + head + source, defaults, message);
    if (!program->IsUsable()) Log::Error("Shader " + files[0] + " has an error:\n" + WithPlaces(message));
  }
  return program->IsUsable() ? program.get() : nullptr;
}

/// Compilers name a place as "number of the file:line", some with the column in brackets.
std::string Shader::WithPlaces(const std::string& compilerMessage) const {
  std::string result;
  std::istringstream lines(compilerMessage);
  for (std::string line; std::getline(lines, line);) {
    unsigned file = 0, number = 0;
    int end = 0;
    const std::size_t start = std::min(line.find_first_of("0123456789"), line.size());
    if (std::sscanf(line.c_str() + start, "%2u:%6u%n", &file, &number, &end) == 2 && file < files.size()) {
      line.replace(start, static_cast<std::size_t>(end), files[file] + ":" + std::to_string(number));
    }
    result += (result.empty() ? "" : "\n") + line;
  }
  return result;
}

}  // namespace Plotvane
