#include "engine/ResourceSet.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "base/Log.h"

namespace Plotvane {
namespace {

std::string MakeKey(const KeyParts& keyParts) {
  std::string key;
  for (const std::string& part : keyParts) key += (&part == keyParts.data() ? "" : "@") + part;
  return key;
}

}  // namespace

void ResourceSet::RequestResource(const KeyParts& keyParts, const Maker& make) {
  std::string key = MakeKey(keyParts);
  if (progress || key.empty() || entries.contains(key)) return;
  entries.emplace(std::move(key), Entry{.keyParts = keyParts, .resource = make()});
}

void ResourceSet::SetTypeCapacity(std::type_index loader, int count) {
  typeCaches[loader].capacity = count;
}

LoadableResourceBase* ResourceSet::GetResource(const KeyParts& keyParts) {
  if (progress) return nullptr;
  const std::string key = MakeKey(keyParts);
  auto entry = entries.find(key);
  if (entry == entries.end()) return nullptr;
  LoadableResourceBase& resource = *entry->second.resource;
  if (auto cache = typeCaches.find(typeid(resource)); cache != typeCaches.end()) Touch(cache->second, key);
  return &resource;
}

void ResourceSet::Touch(TypeCache& cache, const std::string& key) {
  auto place = std::ranges::find(cache.keys, key);
  if (place == cache.keys.end()) {
    entries.at(key).keep = true;
    cache.keys.insert(cache.keys.begin(), key);
  } else {
    std::rotate(cache.keys.begin(), place, place + 1);
  }
  if (cache.capacity < 1) return;
  while (static_cast<int>(cache.keys.size()) > cache.capacity) {
    if (auto dropped = entries.find(cache.keys.back()); dropped != entries.end())
      dropped->second.keep = false;
    cache.keys.pop_back();
  }
}

void ResourceSet::Load(std::function<void()> onLoaded) {
  std::vector<std::pair<std::string, Entry*>> toLoad;
  for (auto& [key, entry] : entries) {
    if (!entry.started) toLoad.emplace_back(key, &entry);
  }
  if (toLoad.empty()) return onLoaded();

  progress = std::make_shared<Progress>(Progress{toLoad.size(), std::move(onLoaded)});
  for (const auto& [key, entry] : toLoad) {
    entry->started = true;
    // A loader that fails halfway may have called back already, and one may call back when the set is gone.
    auto countDown = [this, key = key, alive = std::weak_ptr(progress),
                      counted = std::make_shared<bool>(false)] {
      const std::shared_ptr<Progress> mine = alive.lock();
      if (!mine || std::exchange(*counted, true)) return;
      if (const auto loaded = entries.find(key); loaded != entries.end()) loaded->second.isLoaded = true;
      if (--mine->left > 0) return;
      progress.reset();
      mine->onLoaded();
    };
    try {
      entry->resource->Load(entry->keyParts, countDown);
    } catch (const std::exception& error) {
      Log::Warning("Loading " + entry->keyParts.front() + ": " + error.what());
      countDown();
    }
  }
}

void ResourceSet::TakeOver(ResourceSet* previous, bool keepCached) {
  if (!previous) return;
  const auto goOn = [](Entry& entry) { entry.started = entry.resource->HasAll(); };
  if (keepCached && !previous->typeCaches.empty()) {
    for (auto entry = previous->entries.begin(); entry != previous->entries.end();) {
      const auto next = std::next(entry);
      if (entry->second.keep && entry->second.isLoaded) {
        const bool isWanted = entries.erase(entry->first) > 0;
        const auto taken = entries.insert(previous->entries.extract(entry)).position;
        if (isWanted) goOn(taken->second);
      }
      entry = next;
    }
    typeCaches = std::exchange(previous->typeCaches, {});
  }
  for (auto& [key, entry] : entries) {
    const auto known = previous->entries.find(key);
    if (known == previous->entries.end() || !known->second.isLoaded) continue;
    entry = std::move(previous->entries.extract(known).mapped());
    goOn(entry);
  }
}

void ResourceSet::Release() {
  for (auto& [key, entry] : entries) entry.resource->Release();
  entries.clear();
  typeCaches.clear();
}

}  // namespace Plotvane
