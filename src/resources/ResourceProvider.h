#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/Codecs.h"

namespace Plotvane {

/// The path of a local file, or the URL of a file on a server.
using PathOrUrl = std::string;

/// Gives access to the files of a story by their relative paths. Each kind of provider has a different
/// source: a folder, an archive or a server. To read a large file on a worker thread, open the location that
/// `TryGetPath` returns.
///
/// Callbacks are called exactly once, on the main thread, before the function returns or in a later frame:
/// callers must handle both. After any error, they receive no value.
class ResourceProvider {
 public:
  using BytesCallback = std::function<void(std::optional<Bytes>)>;
  using ByteViewCallback = std::function<void(std::optional<ByteView>)>;
  using TextCallback = std::function<void(std::optional<std::string>)>;

  virtual ~ResourceProvider() = default;

  void LoadData(const std::string& path, const BytesCallback& onLoaded);

  /// Loads bytes that are valid only until the callback returns. This saves a copy if the callback decodes
  /// them immediately.
  void LoadDataAsByteView(const std::string& path, const ByteViewCallback& onLoaded);

  /// Downloads a file again after it couldn't be decoded. `onLoaded` receives no value if another download
  /// would return the same bytes.
  void ReloadData(const std::string& path, const BytesCallback& onLoaded);

  /// Identifies a source of files. Only for comparisons: the pointer has no other meaning.
  using SourceId = std::shared_ptr<const void>;
  /// Returns null if there is no source. When the source changes, anything cached from the previous one is
  /// stale, because the same path can refer to another file.
  virtual SourceId GetSourceId() const { return sourceId; }

  /// Loads a text file and converts it to UTF-8, see `DecodeText`.
  void LoadText(const std::string& path, const TextCallback& onLoaded);

  /// Lists the files in a folder and its subfolders, with paths relative to the folder. `fullPaths`: joins
  /// each path with `subPath`, see `JoinPath`. Returns no value if the provider can't list files.
  std::optional<std::vector<std::string>> List(const std::string& subPath, bool fullPaths = false);

  /// Returns the location from which the file can be read without this provider. Returns no value if there is
  /// none; `LoadData` may still work.
  std::optional<PathOrUrl> TryGetPath(const std::string& resourcePath);

  /// Converts text to UTF-8 and removes zero characters at its end. A byte order mark determines the
  /// encoding; without one, the text must be UTF-8.
  static std::string DecodeText(ByteView data);

  /// Joins the folder and the name with exactly one slash. Returns only `name` if it begins with a slash.
  static std::string JoinPath(const std::string& folder, const std::string& name);

 protected:
  // These functions implement the public ones. `path` and `resourcePath` are never empty.
  virtual void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) = 0;
  /// Override if the provider can pass on bytes without copying them first.
  virtual void LoadDataAsByteViewImplementation(const std::string& path, const ByteViewCallback& onLoaded);
  virtual void ReloadDataImplementation(const std::string& path, const BytesCallback& onLoaded);
  virtual std::optional<std::vector<std::string>> ListImplementation(const std::string& subPath);
  virtual std::optional<PathOrUrl> TryGetPathImplementation(const std::string& resourcePath);

 private:
  const SourceId sourceId = std::make_shared<char>();
};

/// Forwards all calls to another provider, which can be replaced at any time. Loaders can receive this object
/// before the story's provider exists. Until then, no file can be loaded.
class ForwardingResourceProvider final : public ResourceProvider {
 public:
  std::shared_ptr<ResourceProvider> provider;

  SourceId GetSourceId() const override { return provider ? provider->GetSourceId() : nullptr; }

 protected:
  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;
  void LoadDataAsByteViewImplementation(const std::string& path, const ByteViewCallback& onLoaded) override;
  void ReloadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;
  std::optional<std::vector<std::string>> ListImplementation(const std::string& subPath) override;
  std::optional<PathOrUrl> TryGetPathImplementation(const std::string& resourcePath) override;
};

}  // namespace Plotvane
