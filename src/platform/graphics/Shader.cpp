#include "platform/graphics/Shader.h"

#include <algorithm>
#include <cstdio>
#include <sstream>

#include "base/Log.h"
#include "platform/graphics/ShaderProgram.h"

namespace Plotvane {

namespace {

constexpr std::size_t MaxFiles = 16;
/// A variant of a shader is a bit mask with one bit for each keyword.
constexpr std::size_t MaxKeywords = 32;

/// Returns a directive that makes compiler errors refer to the original file and line.
std::string LineDirective(int line, std::size_t fileIndex) {
  return "#line " + std::to_string(line) + " " + std::to_string(fileIndex) + "\n";
}

}  // namespace

Shader::Shader(std::string fileName, const std::string& fileContent, const ReadFile& readFile) {
  files.push_back(std::move(fileName));
  AddFile(/*fileIndex=*/0, fileContent, readFile);
}

Shader::~Shader() = default;

// Appends a file to the source, and the files that it includes. Collects the declared keywords and uniforms.
void Shader::AddFile(std::size_t fileIndex, const std::string& content, const ReadFile& readFile) {
  source += LineDirective(1, fileIndex);
  std::istringstream lines(content);
  int lineNumber = 0;
  for (std::string line; std::getline(lines, line);) {
    ++lineNumber;
    std::istringstream words(line);
    std::string directive, argument;
    words >> directive >> argument;

    if (directive == "#include" && argument.size() > 2 && files.size() < MaxFiles) {
      const std::string nameWithoutQuotes = argument.substr(1, argument.size() - 2);
      AddIncludedFile(nameWithoutQuotes, readFile);
      source += LineDirective(lineNumber + 1, fileIndex);
      continue;
    }
    if (directive == "#pragma") ParsePragma(argument, words);
    if (directive == "uniform") ParseUniform(line);
    source += line + "\n";
  }
}

void Shader::AddIncludedFile(const std::string& name, const ReadFile& readFile) {
  const bool isAlreadyIncluded = std::ranges::find(files, name) != files.end();
  if (isAlreadyIncluded) return;
  files.push_back(name);
  AddFile(files.size() - 1, readFile(name), readFile);
}

void Shader::ParsePragma(const std::string& pragma, std::istream& arguments) {
  std::string name;
  if (pragma == "keywords") {
    while (arguments >> name && keywords.size() < MaxKeywords)
      keywords.emplace_back(std::string_view(name), name);
  } else if (pragma == "default" && arguments >> name) {
    Vec4 value;
    arguments >> value.x >> value.y >> value.z >> value.w;
    defaults.push_back({std::string_view(name), value});
  }
}

/// Stores the name if the line declares a texture, as in "uniform sampler2D _MainTex;".
void Shader::ParseUniform(const std::string& line) {
  constexpr std::string_view TextureType = "sampler2D ";
  const std::size_t typeStart = line.find(TextureType);
  if (typeStart == std::string::npos) return;
  const std::string_view declaration = std::string_view(line).substr(typeStart + TextureType.size());
  textures.emplace_back(declaration.substr(0, declaration.find_first_of(" ;")));
}

bool Shader::HasTexture(PropertyId name) const {
  return std::ranges::find(textures, name) != textures.end();
}

const ShaderProgram* Shader::GetProgram(const std::vector<PropertyId>& enabledKeywords) const {
  unsigned variant = 0;
  for (std::size_t i = 0; i < keywords.size(); ++i) {
    const bool isEnabled = std::ranges::find(enabledKeywords, keywords[i].first) != enabledKeywords.end();
    if (isEnabled) variant |= 1U << i;
  }
  std::unique_ptr<ShaderProgram>& program = programs[variant];
  if (!program) program = Compile(variant);
  return program->IsUsable() ? program.get() : nullptr;
}

// Compiles one variant of the shader. Each bit of `variant` enables a keyword.
std::unique_ptr<ShaderProgram> Shader::Compile(unsigned variant) const {
  // Textures have medium precision by default, because of a bug in Mesa's software renderer llvmpipe: it has
  // a fast path for simple shaders with `highp` textures, whose results are wrong if the shader does more
  // than return the color of a texture.
  std::string header = "precision highp float;\nprecision highp int;\nprecision mediump sampler2D;\n";
  for (std::size_t i = 0; i < keywords.size(); ++i) {
    const bool isEnabled = (variant >> i & 1U) != 0;
    if (isEnabled) header += "#define " + keywords[i].second + " 1\n";
  }
  const std::string version = "#version 300 es\n";
  std::string error;
  auto program =
      std::make_unique<ShaderProgram>(version + "#define VERTEX 1\n" + header + source,
                                      version + "#define FRAGMENT 1\n" + header + source, defaults, error);
  if (!program->IsUsable()) Log::Error("Shader " + files[0] + " has an error:\n" + InsertFileNames(error));
  return program;
}

/// Replaces the file indices in compiler messages with file names, for example "0:12" with "Picture.glsl:12".
/// Some compilers also add the column in parentheses; it isn't changed.
std::string Shader::InsertFileNames(const std::string& compilerMessage) const {
  std::string result;
  std::istringstream lines(compilerMessage);
  for (std::string line; std::getline(lines, line);) {
    unsigned fileIndex = 0, lineNumber = 0;
    int length = 0;
    const std::size_t start = std::min(line.find_first_of("0123456789"), line.size());
    const bool hasPosition =
        std::sscanf(line.c_str() + start, "%2u:%6u%n", &fileIndex, &lineNumber, &length) == 2;
    if (hasPosition && fileIndex < files.size()) {
      const std::string position = files[fileIndex] + ":" + std::to_string(lineNumber);
      line.replace(start, static_cast<std::size_t>(length), position);
    }
    if (!result.empty()) result += "\n";
    result += line;
  }
  return result;
}

}  // namespace Plotvane
