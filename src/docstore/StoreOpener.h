#pragma once

// Opens the store of a worker and keeps it open. One that can't be opened, as on a full disk, is
// tried again later, and every request until then is answered with the reason.

#include <string>

#include "core/Error.h"
#include "core/LkLogging.h"
#include "core/Universe.h"

namespace talvo {

template <class Store>
class StoreOpener {
 public:
  /// `log` is the name of the log that hears of failures; `place` is what the store is made from.
  StoreOpener(std::string log, std::string place) : log_(std::move(log)), place_(std::move(place)) {
    try {
      store();
    } catch (const Error&) {
      // The requests will be told.
    }
  }

  Store& store() {
    if (store_) return *store_;
    double now = Universe::current().process().clock().monotonic();
    if (!fault_.empty() && now < failedAt_ + kPause) throw Error(fault_);
    try {
      store_ = make<Store>(place_);
    } catch (const Error& error) {
      fault_ = "Can't open the documents in " + place_ + ": " + error.message();
      failedAt_ = now;
      LkLogging::log(log_).error(fault_);
      throw Error(fault_);
    }
    return *store_;
  }

 private:
  static constexpr double kPause = 1;  // seconds

  std::string log_;
  std::string place_;
  Ref<Store> store_;
  std::string fault_;
  double failedAt_ = 0;
};

}  // namespace talvo
