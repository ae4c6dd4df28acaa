#pragma once

// A map from keys to closable objects that doesn't keep the objects alive. It serves code that has
// to reach objects that others use, for example to notify them. An object that no longer exists or
// has closed counts as missing. (Unlike this, a WeakCache keeps an object alive for another
// generation, so it isn't created again for the next caller.)

#include <algorithm>
#include <map>

#include "core/HxCloseSupport.h"

namespace talvo {

template <class Key, class T>
class WeakRegistry {
 public:
  /// Returns the object under the key; null if there is none.
  template <class K>
  Ref<T> find(const K& key) {
    auto found = objects_.find(key);
    if (found == objects_.end()) return nullptr;
    Ref<T> object = found->second.lock();
    if (!HxCloseSupport::hasBeenOrWillBeClosed(object.get())) return object;
    objects_.erase(found);
    return nullptr;
  }

  /// Stores the object under the key, replacing any other.
  void set(Key key, T* object) {
    // Removes the entries of objects that have gone, before the map grows.
    if (objects_.size() >= tidiesAt_) {
      std::erase_if(objects_, [](const auto& entry) { return isAbsent(entry.second); });
      tidiesAt_ = std::max<size_t>(kSmall, 2 * objects_.size());
    }
    objects_[std::move(key)] = object;
  }

  template <class K>
  void erase(const K& key) {
    if (auto found = objects_.find(key); found != objects_.end()) objects_.erase(found);
  }

  /// The keys of all objects that still exist, in ascending order.
  std::vector<Key> keys() const {
    std::vector<Key> result;
    for (const auto& [key, object] : objects_)
      if (!isAbsent(object)) result.push_back(key);
    return result;
  }

 private:
  static constexpr size_t kSmall = 16;
  static bool isAbsent(const Weak<T>& object) {
    return HxCloseSupport::hasBeenOrWillBeClosed(object.get());
  }
  std::map<Key, Weak<T>, std::less<>> objects_;
  size_t tidiesAt_ = kSmall;
};

}  // namespace talvo
