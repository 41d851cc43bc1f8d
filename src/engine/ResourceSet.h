#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <typeindex>
#include <vector>

#include "resources/LoadableResource.h"

namespace Plotvane {

/// The resources of one state: requested, then loaded together, then handed out. What the next state also
/// needs moves over to its set.
class ResourceSet : public IResources, public IResourceRequests {
 public:
  ResourceSet() = default;
  ResourceSet(const ResourceSet&) = delete;
  ResourceSet& operator=(const ResourceSet&) = delete;
  ~ResourceSet() override { Release(); }

  /// Calls `onLoaded` once all resources have loaded; before it returns when they have already.
  /// Requests are ignored and nothing is handed out until then.
  void Load(std::function<void()> onLoaded);
  /// Takes from the set of the state before what was requested here, and with `keepCached` also what that
  /// set's caches keep, together with the caches. What still loads there is left to it.
  void TakeOver(ResourceSet* previous, bool keepCached);
  /// Releases every resource and forgets it.
  void Release();

 private:
  struct Entry {
    KeyParts keyParts;
    bool started = false;
    bool isLoaded = false;
    /// In the cache of its type.
    bool keep = false;
    std::unique_ptr<LoadableResourceBase> resource;
  };
  struct TypeCache {
    int capacity = 0;
    /// The last used first.
    std::vector<std::string> keys;
  };
  struct Progress {
    std::size_t left;
    std::function<void()> onLoaded;
  };

  void RequestResource(const KeyParts& keyParts, const Maker& make) override;
  void SetTypeCapacity(std::type_index loader, int count) override;
  LoadableResourceBase* GetResource(const KeyParts& keyParts) override;
  void Touch(TypeCache& cache, const std::string& key);

  std::map<std::string, Entry> entries;
  std::map<std::type_index, TypeCache> typeCaches;
  /// While loading.
  std::shared_ptr<Progress> progress;
};

}  // namespace Plotvane
