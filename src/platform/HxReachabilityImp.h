#pragma once

// Whether and how the device can reach servers over the network. Other code uses
// runtime/HxReachability.h. All functions can be called on any thread.

#include <functional>
#include <list>
#include <memory>
#include <string>

#include "core/Mutex.h"

namespace talvo {

class HxReachabilityImp {
 public:
  virtual ~HxReachabilityImp() = default;

  /// Returns "unreachable" if no route leads to the host, "wwan" for a cellular connection, "wifi"
  /// for any other connection, and "interventionRequired" if the user has to do something first.
  virtual std::string statusOf(const std::string& host) = 0;

  using Handler = std::function<void(const std::string& status)>;
  /// Calls `handler` with the status of the host now, and again whenever it may have changed, until
  /// the result is destroyed. Destroy the result before this object. The handler must not call
  /// functions of this object or destroy the result.
  std::shared_ptr<void> hostIsReachable(std::string host, Handler handler);

  /// Whether the device has cellular data.
  virtual bool hasCellularDataCapability() const { return true; }

 protected:
  /// Calls all handlers. For derived classes, when the network has changed.
  void networkChanged();

 private:
  struct Watch {
    std::string host;
    Handler handler;
  };
  Mutex mutex_;
  std::list<Watch> watches_ GUARDED_BY(mutex_);
};

}  // namespace talvo
