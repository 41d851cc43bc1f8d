#include "platform/graphics/Shader.h"

#include <algorithm>
#include <cstdio>
#include <sstream>

#include "base/Log.h"
#include "platform/graphics/ShaderProgram.h"

namespace Plotvane {

namespace {

/// Limits the number of files that a shader consists of, including its main file.
constexpr std::size_t MaxFiles = 16;
/// A 32-bit mask with one bit for each keyword identifies a variant of a shader.
constexpr std::size_t MaxKeywords = 32;

/// Returns the file name in a line such as `#include "include/Common.glsl"`, or an empty string for other
/// lines.
std::string ParseInclude(const std::string& line) {
  std::istringstream tokens(line);
  std::string directive, quotedName;
  tokens >> directive >> quotedName;
  if (directive != "#include" || quotedName.size() <= 2) return "";
  return quotedName.substr(1, quotedName.size() - 2);
}

/// Returns a directive that makes compiler errors refer to the original file and line.
std::string LineDirective(int line, std::size_t fileIndex) {
  return "#line " + std::to_string(line) + " " + std::to_string(fileIndex) + "\n";
}

}  // namespace

Shader::Shader(std::string fileName, const std::string& fileContent, const FileReader& readIncludedFile) {
  AddFileToSource(std::move(fileName), fileContent, readIncludedFile);
}

Shader::~Shader() = default;

// Appends a file and all files that it includes to the source code. Collects the declared keywords and
// properties. "#line" directives let the compiler report errors with their position in the original file.
void Shader::AddFileToSource(std::string name, const std::string& content,
                             const FileReader& readIncludedFile) {
  const std::size_t fileIndex = files.size();
  files.push_back(std::move(name));
  source += LineDirective(1, fileIndex);
  std::istringstream lines(content);
  int lineNumber = 0;
  for (std::string line; std::getline(lines, line);) {
    ++lineNumber;
    const std::string includedFile = ParseInclude(line);
    if (includedFile.empty()) {
      ParseDeclaration(line);
      source += line + "\n";
    } else {
      AddIncludedFileToSource(includedFile, readIncludedFile);
      source += LineDirective(lineNumber + 1, fileIndex);
    }
  }
}

void Shader::AddIncludedFileToSource(const std::string& name, const FileReader& readIncludedFile) {
  const bool isAlreadyIncluded = std::ranges::find(files, name) != files.end();
  if (isAlreadyIncluded) return;
  if (files.size() == MaxFiles) {
    // The compiler reports this message together with the position of the "#include" line.
    source += "#error A shader can have at most " + std::to_string(MaxFiles) + " files\n";
    return;
  }
  AddFileToSource(name, readIncludedFile(name), readIncludedFile);
}

/// Stores what the line declares, if anything: keywords, the default value of a property, or a texture.
void Shader::ParseDeclaration(const std::string& line) {
  std::istringstream tokens(line);
  std::string firstToken;
  tokens >> firstToken;
  if (firstToken == "#pragma") ParsePragma(tokens);
  if (firstToken == "uniform") ParseUniform(line);
}

/// Parses the tokens after "#pragma", for example "keywords SURFACE GLYPHS" or "default _Color 1 1 1 1".
void Shader::ParsePragma(std::istream& tokens) {
  std::string pragma, name;
  tokens >> pragma;
  if (pragma == "keywords") {
    while (tokens >> name && keywords.size() < MaxKeywords)
      keywords.push_back({.id = PropertyId(name), .name = name});
  } else if (pragma == "default" && tokens >> name) {
    Vec4 value;
    tokens >> value.x >> value.y >> value.z >> value.w;
    defaults.push_back({.name = PropertyId(name), .value = value});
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
  unsigned keywordMask = 0;
  for (std::size_t i = 0; i < keywords.size(); ++i) {
    const bool isEnabled = std::ranges::find(enabledKeywords, keywords[i].id) != enabledKeywords.end();
    if (isEnabled) keywordMask |= 1U << i;
  }
  std::unique_ptr<ShaderProgram>& program = programs[keywordMask];
  if (!program) program = Compile(keywordMask);
  return program->IsUsable() ? program.get() : nullptr;
}

// Compiles one variant of the shader. Each bit of `keywordMask` enables a keyword, which the source code can
// check as a macro.
std::unique_ptr<ShaderProgram> Shader::Compile(unsigned keywordMask) const {
  const std::string version = "#version 300 es\n";
  // With `highp` samplers, Mesa's software renderer llvmpipe draws wrong colors in simple shaders. Medium
  // precision avoids the bug.
  const std::string precision =
      "precision highp float;\nprecision highp int;\nprecision mediump sampler2D;\n";
  std::string keywordMacros;
  for (std::size_t i = 0; i < keywords.size(); ++i) {
    const bool isEnabled = (keywordMask >> i & 1U) != 0;
    if (isEnabled) keywordMacros += "#define " + keywords[i].name + " 1\n";
  }
  const std::string commonSource = precision + keywordMacros + source;
  const std::string vertexSource = version + "#define VERTEX 1\n" + commonSource;
  const std::string fragmentSource = version + "#define FRAGMENT 1\n" + commonSource;

  std::string error;
  auto program = std::make_unique<ShaderProgram>(vertexSource, fragmentSource, defaults, error);
  if (!program->IsUsable())
    Log::Error("Shader " + files[0] + " has an error:\n" + ReplaceFileIndicesWithNames(error));
  return program;
}

std::string Shader::ReplaceFileIndicesWithNames(const std::string& compilerMessage) const {
  std::string result;
  std::istringstream lines(compilerMessage);
  for (std::string line; std::getline(lines, line);) {
    if (!result.empty()) result += "\n";
    result += ReplaceFileIndexWithName(line);
  }
  return result;
}

/// Compilers report a position as file index and line number. Replaces the index with the name of the file,
/// for example "0:12" with "Picture.glsl:12".
std::string Shader::ReplaceFileIndexWithName(std::string messageLine) const {
  const std::size_t start = messageLine.find_first_of("0123456789");
  if (start == std::string::npos) return messageLine;
  unsigned fileIndex = 0, lineNumber = 0;
  const bool hasPosition = std::sscanf(messageLine.c_str() + start, "%2u:%6u", &fileIndex, &lineNumber) == 2;
  if (!hasPosition || fileIndex >= files.size()) return messageLine;
  const std::size_t indexLength = messageLine.find(':', start) - start;
  messageLine.replace(start, indexLength, files[fileIndex]);
  return messageLine;
}

}  // namespace Plotvane
