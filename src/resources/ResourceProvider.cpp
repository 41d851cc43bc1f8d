#include "resources/ResourceProvider.h"

#include <algorithm>

#include "base/Utf.h"

namespace Plotvane {
namespace {

/// Reads whole code units of `Unit`, least significant byte first unless `bigEndian`.
template <class Unit>
std::basic_string<Unit> Units(ByteView data, bool bigEndian) {
  constexpr std::size_t width = sizeof(Unit);
  std::basic_string<Unit> units;
  for (std::size_t i = 0; i + width <= data.size(); i += width) {
    std::uint32_t unit = 0;
    for (std::size_t k = 0; k < width; ++k)
      unit |= std::uint32_t{data[i + k]} << 8 * (bigEndian ? width - 1 - k : k);
    units += static_cast<Unit>(unit);
  }
  // An incomplete unit at the end stands for something that got lost, unless it is padding.
  const ByteView rest = data.last(data.size() % width);
  if (std::ranges::any_of(rest, [](std::uint8_t byte) { return byte != 0; }))
    units += static_cast<Unit>(0xFFFD);
  return units;
}

template <class Text>
Text WithoutTrailingZeros(Text text) {
  while (!text.empty() && text.back() == 0) text.pop_back();
  return text;
}

bool StartsWith(ByteView data, std::string_view mark) {
  return AsText(data).starts_with(mark);
}

}  // namespace

void ResourceProvider::LoadData(const std::string& path, const BytesCallback& onLoaded) {
  if (path.empty()) return onLoaded(std::nullopt);
  LoadDataImplementation(path, onLoaded);
}

void ResourceProvider::LoadDataView(const std::string& path, const ViewCallback& onLoaded) {
  if (path.empty()) return onLoaded(std::nullopt);
  LoadDataViewImplementation(path, onLoaded);
}

void ResourceProvider::ReloadData(const std::string& path, const BytesCallback& onLoaded) {
  if (path.empty()) return onLoaded(std::nullopt);
  ReloadDataImplementation(path, onLoaded);
}

void ResourceProvider::LoadText(const std::string& path, const TextCallback& onLoaded) {
  LoadDataView(path, [onLoaded](std::optional<ByteView> data) {
    onLoaded(data ? std::optional(DecodeText(*data)) : std::nullopt);
  });
}

std::optional<std::vector<std::string>> ResourceProvider::List(const std::string& subPath, bool fullPaths) {
  auto names = ListImplementation(subPath);
  if (names && fullPaths)
    for (std::string& name : *names) name = JoinPath(subPath, name);
  return names;
}

std::optional<std::string> ResourceProvider::TryGetPath(const std::string& path) {
  if (path.empty()) return std::nullopt;
  return TryGetPathImplementation(path);
}

std::string ResourceProvider::DecodeText(ByteView data) {
  using namespace std::string_view_literals;
  if (StartsWith(data, "\xFF\xFE\0\0"sv))
    return ToUtf8(WithoutTrailingZeros(Units<char32_t>(data.subspan(4), false)));
  if (StartsWith(data, "\xFF\xFE"sv))
    return ToUtf8(WithoutTrailingZeros(Units<char16_t>(data.subspan(2), false)));
  if (StartsWith(data, "\xFE\xFF"sv))
    return ToUtf8(WithoutTrailingZeros(Units<char16_t>(data.subspan(2), true)));
  if (StartsWith(data, "\xEF\xBB\xBF"sv)) data = data.subspan(3);
  return SanitizeUtf8(WithoutTrailingZeros(std::string(AsText(data))));
}

std::string ResourceProvider::JoinPath(const std::string& folder, const std::string& name) {
  if (name.starts_with('/') || folder.empty()) return name;
  if (name.empty()) return folder;
  return folder.ends_with('/') ? folder + name : folder + '/' + name;
}

void ResourceProvider::LoadDataViewImplementation(const std::string& path, const ViewCallback& onLoaded) {
  LoadDataImplementation(path, [onLoaded](std::optional<Bytes> data) {
    onLoaded(data ? std::optional<ByteView>(*data) : std::nullopt);
  });
}

void ResourceProvider::ReloadDataImplementation(const std::string&, const BytesCallback& onLoaded) {
  onLoaded(std::nullopt);
}

std::optional<std::vector<std::string>> ResourceProvider::ListImplementation(const std::string&) {
  return std::nullopt;
}

std::optional<std::string> ResourceProvider::TryGetPathImplementation(const std::string&) {
  return std::nullopt;
}

void InstalledProvider::LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) {
  // Held for the call: the callback may install another one.
  if (const auto current = provider) return current->LoadData(path, onLoaded);
  onLoaded(std::nullopt);
}

void InstalledProvider::LoadDataViewImplementation(const std::string& path, const ViewCallback& onLoaded) {
  if (const auto current = provider) return current->LoadDataView(path, onLoaded);
  onLoaded(std::nullopt);
}

void InstalledProvider::ReloadDataImplementation(const std::string& path, const BytesCallback& onLoaded) {
  if (const auto current = provider) return current->ReloadData(path, onLoaded);
  onLoaded(std::nullopt);
}

std::optional<std::vector<std::string>> InstalledProvider::ListImplementation(const std::string& subPath) {
  return provider ? provider->List(subPath) : std::nullopt;
}

std::optional<std::string> InstalledProvider::TryGetPathImplementation(const std::string& path) {
  return provider ? provider->TryGetPath(path) : std::nullopt;
}

}  // namespace Plotvane
