#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <typeindex>
#include <vector>

#include "resources/LoadableResource.h"

namespace Plotvane {

/// The resources of one state: first requested, then loaded as a batch, then used. Resources that the next
/// state also needs are moved to its set instead of being reloaded.
class ResourceSet : public IResources, public IResourceRequests {
 public:
  ResourceSet() = default;
  ResourceSet(const ResourceSet&) = delete;
  ResourceSet& operator=(const ResourceSet&) = delete;
  ~ResourceSet() override { Release(); }

  /// Loads all requested resources and then calls `onLoaded`, possibly before `Load` returns. Until
  /// `onLoaded` is called, new requests are ignored and no resource is available.
  void Load(std::function<void()> onLoaded);
  bool IsLoading() const { return progress != nullptr; }
  /// Moves the requested resources that the previous state has already loaded into this set. If
  /// `includeCachedResources` is true, also moves the cached ones. Must be called after the requests and
  /// before `Load`.
  void TakeOver(ResourceSet* previousSet, bool includeCachedResources);
  void Release();

 private:
  struct Entry {
    ResourceKey key;
    bool started = false;
    bool isLoaded = false;
    std::unique_ptr<LoadableResourceBase> resource;
  };
  /// LRU cache for one type of resource. Cached resources stay loaded when the state changes, even if the new
  /// state doesn't request them.
  struct TypeCache {
    /// Maximum number of cached resources. Unlimited if below 1.
    int capacity = 0;
    /// Ids of the cached resources, most recently used first.
    std::vector<std::string> ids;
  };
  struct LoadProgress {
    std::size_t remaining;
    std::function<void()> onLoaded;
  };

  void RequestResource(const ResourceKey& key, const LoaderFactory& createLoader) override;
  void SetCacheCapacity(std::type_index loader, int maxCachedResources) override;
  LoadableResourceBase* GetResource(const ResourceKey& key) override;
  void Touch(TypeCache& cache, const std::string& id);

  void LoadEntry(const std::string& id, Entry& entry);
  void HandleEntryLoaded(const std::string& id);

  void MoveNeededResourcesFrom(ResourceSet& previous);
  void MoveCachedResourcesFrom(ResourceSet& previous);

  /// Resources by id: the parts of the resource key, joined with "@". Includes cached resources of earlier
  /// states.
  std::map<std::string, Entry> entries;
  std::map<std::type_index, TypeCache> typeCaches;
  /// Null if no resources are being loaded.
  std::shared_ptr<LoadProgress> progress;
};

}  // namespace Plotvane
