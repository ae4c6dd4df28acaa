#pragma once

// A registry of closable objects by key that keeps none of them alive, for who has to find those
// that others use, such as to bring them news. An object that has gone, or that has been or will be
// closed, counts as absent. (A WeakCache also keeps what it gave for a generation, so that it isn't
// made again for the next caller.)

#include <algorithm>
#include <map>

#include "core/HxCloseSupport.h"

namespace talvo {

template <class Key, class T>
class WeakRegistry {
 public:
  /// The object under the key; null if there is none.
  template <class K>
  Ref<T> find(const K& key) {
    auto found = objects_.find(key);
    if (found == objects_.end()) return nullptr;
    Ref<T> object = found->second.lock();
    if (!HxCloseSupport::hasBeenOrWillBeClosed(object.get())) return object;
    objects_.erase(found);
    return nullptr;
  }

  /// Replaces what was there.
  void set(Key key, T* object) {
    // Those that went without anybody asking for them leave before the cache outgrows them.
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

  /// In ascending order.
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
