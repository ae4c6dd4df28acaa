#pragma once

// Opens the store of a worker and keeps it open. One that can't be opened, as on a full disk, is
// tried again later, and every request until then is answered with the reason. While somebody else
// uses its file, such as a store of the other kind that is just closing, requests wait for a while.

#include "core/LkLogging.h"
#include "platform/HxSQLiteDatabase.h"
#include "reactive/HxTimer_promises.h"
#include "runtime/workers/HxRequestDispatcher.h"

namespace talvo {

template <class Store>
class StoreOpener {
 public:
  /// `log` is the name of the log that hears of failures; `place` is what the store is made from.
  StoreOpener(std::string log, const std::string& place)
      : StoreOpener(std::move(log), "documents in " + place,
                    [place] { return make<Store>(place); }) {}
  /// The same for what is made in another way. `what` names it in messages.
  StoreOpener(std::string log, std::string what, std::function<Ref<Store>()> make)
      : log_(std::move(log)), what_(std::move(what)), make_(std::move(make)) {
    open();
    if (!isInUse_) return;
    double patience = now() + 10;
    HxRequestDispatcher::holdUntil(LkPromises::repeatUntilP([this, patience] {
      return HxTimer::afterDelayP(0.05)->mapDataP([this, patience] {
        open();
        return !isInUse_ || now() > patience;
      });
    }));
  }

  Store& store() {
    constexpr double kPause = 1;  // seconds
    if (!store_ && !isHalted_ && now() >= failedAt_ + kPause) open();
    if (!store_) throw Error(fault_);
    return *store_;
  }

  /// Closes the store for good, also one that couldn't be opened.
  void halt() {
    isHalted_ = true;
    discard();
    fault_ = "The " + what_ + " have been closed";
  }
  /// Closes the store, to be opened anew.
  void discard() {
    if (auto store = std::exchange(store_, nullptr)) store->close();
  }

 private:
  static double now() { return Universe::current().process().clock().monotonic(); }

  void open() {
    isInUse_ = false;
    try {
      store_ = make_();
    } catch (const Error& error) {
      auto* refused = dynamic_cast<const HxSQLiteError*>(&error);
      isInUse_ = refused && refused->isInUse();
      failedAt_ = now();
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
