#pragma once

// How the device reaches servers over the network. Code asks runtime/HxReachability.h. Everything
// here may be called from any thread.

#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <string>

namespace talvo {

class HxReachabilityImp {
 public:
  virtual ~HxReachabilityImp() = default;

  /// "unreachable" when no route leads to the host, "wwan" for a cellular connection, "wifi" for any
  /// other, and "interventionRequired" when the user has to do something first.
  virtual std::string statusOf(const std::string& host) = 0;

  using Handler = std::function<void(const std::string& status)>;
  /// Tells the handler the host's status now, and each time that it may have changed, until the
  /// result goes; this has to outlive it. The handler must not call back.
  std::shared_ptr<void> hostIsReachable(std::string host, Handler handler);

  /// Whether the device could use cellular data.
  virtual bool hasCellularDataCapability() const { return true; }

 protected:
  /// For those that derive from this: tells all handlers.
  void networkChanged();

 private:
  struct Watch {
    std::string host;
    Handler handler;
  };
  std::mutex mutex_;
  std::list<Watch> watches_;
};

}  // namespace talvo
