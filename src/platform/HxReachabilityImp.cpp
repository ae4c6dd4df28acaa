/*
 * Keeps a list of watched hosts and calls their handlers under the mutex, so a watch can't be
 * erased during its call.
 */
#include "platform/HxReachabilityImp.h"

namespace talvo {

std::shared_ptr<void> HxReachabilityImp::hostIsReachable(std::string host, Handler handler) {
  Lock lock(mutex_);
  auto watch = watches_.insert(watches_.end(), {std::move(host), std::move(handler)});
  // The deleter ignores the pointer and erases by iterator, which stays valid while other watches
  // come and go.
  std::shared_ptr<void> handle(&*watch, [this, watch](void*) {
    Lock lockToErase(mutex_);
    watches_.erase(watch);
  });
  watch->handler(statusOf(watch->host));
  return handle;
}

void HxReachabilityImp::networkChanged() {
  Lock lock(mutex_);
  for (const Watch& watch : watches_) watch.handler(statusOf(watch.host));
}

}  // namespace talvo
