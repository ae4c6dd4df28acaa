#pragma once

// Opens the store of a worker thread and keeps it open. If that fails, as on a full disk, it is
// tried again later, and until then every request fails with the reason. While the file is in use,
// for example by a store of the other kind that is just closing, requests wait for up to ten
// seconds.

#include "core/LkLogging.h"
#include "platform/HxSQLiteDatabase.h"
#include "reactive/HxTimer_promises.h"
#include "runtime/workers/HxRequestDispatcher.h"

namespace talvo {

template <class Store>
class StoreOpener {
 public:
  /// Opens the store at once. If that fails, this constructor raises no Error, but `store` does.
  /// `log` is the name of the log for failures. `location` is the argument for the store's
  /// constructor.
  StoreOpener(std::string log, const std::string& location)
      : StoreOpener(std::move(log), "documents in " + location,
                    [location] { return make<Store>(location); }) {}
  /// Does the same with a store that `make` creates. `what` names the store in messages.
  StoreOpener(std::string log, std::string what, std::function<Ref<Store>()> make)
      : log_(std::move(log)), what_(std::move(what)), make_(std::move(make)) {
    open();
    if (!isInUse_) return;
    double patience = HxTimer::now() + 10;
    HxRequestDispatcher::holdUntil(LkPromises::repeatUntilP([this, patience] {
      return HxTimer::afterDelayP(0.05)->mapDataP([this, patience] {
        open();
        return !isInUse_ || HxTimer::now() > patience;
      });
    }));
  }

  /// Returns the store, which is opened if need be. Raises an Error if it can't be opened.
  Store& store() {
    constexpr double kPause = 1;  // seconds
    if (!store_ && !isHalted_ && HxTimer::now() >= failedAt_ + kPause) open();
    if (!store_) throw Error(fault_);
    return *store_;
  }

  /// Closes the store for good. All later requests fail.
  void halt() {
    isHalted_ = true;
    discard();
    fault_ = "The " + what_ + " have been closed";
  }
  /// Closes the store. The next request opens it again.
  void discard() {
    if (auto store = std::exchange(store_, nullptr)) store->close();
  }

 private:
  void open() {
    isInUse_ = false;
    try {
      store_ = make_();
    } catch (const Error& error) {
      auto* refused = dynamic_cast<const HxSQLiteError*>(&error);
      isInUse_ = refused && refused->isInUse();
      failedAt_ = HxTimer::now();
      std::string reason = isInUse_ ? "they are in use" : error.message();
      std::string fault = "Can't open the " + what_ + ": " + reason;
      if (fault != fault_) LkLogging::log(log_).error(fault);
      fault_ = fault;
    }
  }

  std::string log_;
  std::string what_;
  std::function<Ref<Store>()> make_;
  Ref<Store> store_;
  std::string fault_;  // why it isn't open
  double failedAt_ = 0;
  bool isInUse_ = false;
  bool isHalted_ = false;
};

}  // namespace talvo
