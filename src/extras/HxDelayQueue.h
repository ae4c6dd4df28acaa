#pragma once

// Collects objects that have changed. At the next idle step it calls an update function once for
// each of them, unless the object has been closed or destroyed by then.
//
//   Ref<HxDelayQueue<Album>> changed = make<HxDelayQueue<Album>>([](Album& album) { ... });
//   changed->enqueue(album);

#include <functional>
#include <unordered_set>
#include <vector>

#include "core/HxCloseSupport.h"
#include "core/HxIdle.h"
#include "core/Universe.h"

namespace talvo {

template <std::derived_from<Closeable> T>
class HxDelayQueue final : public Object {
 public:
  explicit HxDelayQueue(std::function<void(T&)> update) : update_(std::move(update)) {}
  std::string_view className() const noexcept override { return "HxDelayQueue"; }

  void enqueue(const Ref<T>& item) {
    if (!item) return;
    Weak<T> weak(item);
    if (!known_.insert(weak.identity()).second) return;
    queued_.push_back(std::move(weak));
    if (queued_.size() == 1)
      HxIdle::onIdleDo([queue = Weak<HxDelayQueue>(this)] {
        if (auto alive = queue.lock()) alive->runNow();
      });
  }

  /// Calls the update function for all collected objects now.
  void runNow() {
    const Ref<HxDelayQueue> kept(this);  // an update may drop the queue
    known_.clear();
    for (const Weak<T>& item : std::exchange(queued_, {})) {
      Ref<T> alive = item.lock();
      if (!HxCloseSupport::hasBeenOrWillBeClosed(alive.get()))
        Universe::guarded("an update", [&] { update_(*alive); });
    }
  }

 private:
  std::function<void(T&)> update_;
  std::vector<Weak<T>> queued_;
  std::unordered_set<const void*> known_;
};

}  // namespace talvo
