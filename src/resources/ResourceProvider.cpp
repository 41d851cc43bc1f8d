#include "resources/ResourceProvider.h"

#include <algorithm>

#include "base/Utf.h"

namespace Plotvane {
namespace {

/// Converts bytes to the code units of UTF-16 or UTF-32.
template <class Unit>
std::basic_string<Unit> ReadCodeUnits(ByteView data, bool isBigEndian) {
  constexpr std::size_t UnitBytes = sizeof(Unit);
  std::basic_string<Unit> units;
  for (; data.size() >= UnitBytes; data = data.subspan(UnitBytes)) {
    std::uint32_t unit = 0;
    for (std::size_t i = 0; i < UnitBytes; ++i) unit = unit << 8 | data[isBigEndian ? i : UnitBytes - 1 - i];
    units += static_cast<Unit>(unit);
  }
  // Any remaining bytes are an incomplete code unit, unless they are padding.
  constexpr Unit ReplacementCharacter = 0xFFFD;
  const bool isPadding = std::ranges::all_of(data, [](std::uint8_t byte) { return byte == 0; });
  if (!isPadding) units += ReplacementCharacter;
  return units;
}

template <class Text>
Text TrimTrailingZeros(Text text) {
  while (!text.empty() && text.back() == 0) text.pop_back();
  return text;
}

bool StartsWith(ByteView data, std::string_view byteOrderMark) {
  return AsText(data).starts_with(byteOrderMark);
}

}  // namespace

void ResourceProvider::LoadData(const std::string& path, const BytesCallback& onLoaded) {
  if (path.empty()) return onLoaded(std::nullopt);
  LoadDataImplementation(path, onLoaded);
}

void ResourceProvider::LoadDataAsByteView(const std::string& path, const ByteViewCallback& onLoaded) {
  if (path.empty()) return onLoaded(std::nullopt);
  LoadDataAsByteViewImplementation(path, onLoaded);
}

void ResourceProvider::ReloadData(const std::string& path, const BytesCallback& onLoaded) {
  if (path.empty()) return onLoaded(std::nullopt);
  ReloadDataImplementation(path, onLoaded);
}

void ResourceProvider::LoadText(const std::string& path, const TextCallback& onLoaded) {
  LoadDataAsByteView(path, [onLoaded](std::optional<ByteView> data) {
    onLoaded(data ? std::optional(DecodeText(*data)) : std::nullopt);
  });
}

std::optional<std::vector<std::string>> ResourceProvider::List(const std::string& subPath, bool fullPaths) {
  auto names = ListImplementation(subPath);
  if (names && fullPaths)
    for (std::string& name : *names) name = JoinPath(subPath, name);
  return names;
}

std::optional<PathOrUrl> ResourceProvider::TryGetPath(const std::string& resourcePath) {
  if (resourcePath.empty()) return std::nullopt;
  return TryGetPathImplementation(resourcePath);
}

/// Converts a text file to UTF-8. The byte order mark at its start determines the encoding.
std::string ResourceProvider::DecodeText(ByteView data) {
  using namespace std::string_view_literals;
  // Check for UTF-32 first: its byte order mark begins with that of UTF-16.
  if (StartsWith(data, "\xFF\xFE\0\0"sv))
    return ToUtf8(TrimTrailingZeros(ReadCodeUnits<char32_t>(data.subspan(4), /*isBigEndian=*/false)));
  if (StartsWith(data, "\xFF\xFE"sv))
    return ToUtf8(TrimTrailingZeros(ReadCodeUnits<char16_t>(data.subspan(2), /*isBigEndian=*/false)));
  if (StartsWith(data, "\xFE\xFF"sv))
    return ToUtf8(TrimTrailingZeros(ReadCodeUnits<char16_t>(data.subspan(2), /*isBigEndian=*/true)));
  if (StartsWith(data, "\xEF\xBB\xBF"sv)) data = data.subspan(3);
  return SanitizeUtf8(TrimTrailingZeros(std::string(AsText(data))));
}

std::string ResourceProvider::JoinPath(const std::string& folder, const std::string& name) {
  if (name.starts_with('/') || folder.empty()) return name;
  if (name.empty()) return folder;
  return folder.ends_with('/') ? folder + name : folder + '/' + name;
}

void ResourceProvider::LoadDataAsByteViewImplementation(const std::string& path,
                                                        const ByteViewCallback& onLoaded) {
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

std::optional<PathOrUrl> ResourceProvider::TryGetPathImplementation(const std::string&) {
  return std::nullopt;
}

void ForwardingResourceProvider::LoadDataImplementation(const std::string& path,
                                                        const BytesCallback& onLoaded) {
  // Copy the pointer: the callback may replace the provider while `LoadData` is still running.
  if (const auto current = provider) return current->LoadData(path, onLoaded);
  onLoaded(std::nullopt);
}

void ForwardingResourceProvider::LoadDataAsByteViewImplementation(const std::string& path,
                                                                  const ByteViewCallback& onLoaded) {
  if (const auto current = provider) return current->LoadDataAsByteView(path, onLoaded);
  onLoaded(std::nullopt);
}

void ForwardingResourceProvider::ReloadDataImplementation(const std::string& path,
                                                          const BytesCallback& onLoaded) {
  if (const auto current = provider) return current->ReloadData(path, onLoaded);
  onLoaded(std::nullopt);
}

std::optional<std::vector<std::string>> ForwardingResourceProvider::ListImplementation(
    const std::string& subPath) {
  return provider ? provider->List(subPath) : std::nullopt;
}

std::optional<PathOrUrl> ForwardingResourceProvider::TryGetPathImplementation(
    const std::string& resourcePath) {
  return provider ? provider->TryGetPath(resourcePath) : std::nullopt;
}

}  // namespace Plotvane
