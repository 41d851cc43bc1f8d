#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/Codecs.h"

namespace Plotvane {

/// The files of a story. A provider maps a relative path to bytes; where they come from (a folder, an
/// archive, a server with a cache) is its own business. Workers read large ones themselves, from the place
/// that `TryGetPath` names.
///
/// Callbacks run on the main thread, exactly once, either before the call returns or in a later frame:
/// callers handle both. Every failure arrives as an absent value.
class ResourceProvider {
 public:
  using BytesCallback = std::function<void(std::optional<Bytes>)>;
  using ViewCallback = std::function<void(std::optional<ByteView>)>;
  using TextCallback = std::function<void(std::optional<std::string>)>;

  virtual ~ResourceProvider() = default;

  /// Bytes that the receiver owns.
  void LoadData(const std::string& path, const BytesCallback& onLoaded);

  /// Loads bytes that are valid only until the callback returns. Saves a copy if they're decoded immediately.
  void LoadDataView(const std::string& path, const ViewCallback& onLoaded);

  /// Loads a file again whose bytes couldn't be decoded. Without a value if the cached copy is intact:
  /// another download would bring the same bytes.
  void ReloadData(const std::string& path, const BytesCallback& onLoaded);

  /// Stands for the place that the files come from; null when there is none. Who keeps what was read asks
  /// again before using it: another place may have other files under the same names.
  virtual std::shared_ptr<const void> Origin() const { return origin; }

  /// Text in UTF-8, whatever encoding the file is in.
  void LoadText(const std::string& path, const TextCallback& onLoaded);

  /// Names of the resources below a folder, relative to it; with `fullPaths` each joined to it. None when
  /// the provider can't list.
  std::optional<std::vector<std::string>> List(const std::string& subPath, bool fullPaths = false);

  /// Where the resource could be read without this provider: a local file or a web address. None when
  /// there is no such place; the bytes may be had all the same.
  std::optional<std::string> TryGetPath(const std::string& path);

  /// Trailing zero characters are dropped; a byte-order mark decides the encoding, else it is UTF-8.
  static std::string DecodeText(ByteView data);

  /// Joins with one slash. A name that begins with a slash stands alone.
  static std::string JoinPath(const std::string& folder, const std::string& name);

 protected:
  /// Paths arrive as given, but never empty.
  virtual void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) = 0;
  /// Override if the provider can pass on bytes without copying them first.
  virtual void LoadDataViewImplementation(const std::string& path, const ViewCallback& onLoaded);
  virtual void ReloadDataImplementation(const std::string& path, const BytesCallback& onLoaded);
  virtual std::optional<std::vector<std::string>> ListImplementation(const std::string& subPath);
  virtual std::optional<std::string> TryGetPathImplementation(const std::string& path);

 private:
  const std::shared_ptr<const void> origin = std::make_shared<char>();
};

/// Stands for whichever provider is installed at the moment of a call. Loaders are given this one, so the
/// application can install the story's provider once it is known, and replace it later; until then every
/// load answers none.
class InstalledProvider final : public ResourceProvider {
 public:
  std::shared_ptr<ResourceProvider> provider;

  std::shared_ptr<const void> Origin() const override { return provider ? provider->Origin() : nullptr; }

 protected:
  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;
  void LoadDataViewImplementation(const std::string& path, const ViewCallback& onLoaded) override;
  void ReloadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;
  std::optional<std::vector<std::string>> ListImplementation(const std::string& subPath) override;
  std::optional<std::string> TryGetPathImplementation(const std::string& path) override;
};

}  // namespace Plotvane
