#pragma once

// Work for a later moment of the same thread. It never runs inside the call that defers it; an
// error in it stops nobody else's and shows in debug mode only. A missing function is ignored.
//
// Later and ASAP batches run when the notifications "HxIdle_doLater" and "HxIdle_doASAP" arrive,
// which the thread sends to itself, one for each batch. They pass the loop like every other
// notification, so that whoever adds a handler for notifications (core/Universe.h) sees them too.

#include <cstdint>
#include <functional>

namespace talvo::HxIdle {

/// When the thread has nothing else to do. One function runs at each idle step, in order.
void onIdleDo(std::function<void()> work);
/// In a batch, behind the messages that wait now.
void doLater(std::function<void()> work);
/// In a batch, ahead of all ordinary messages.
void doASAP(std::function<void()> work);

/// Which batch work joins that is deferred now: for what a whole batch shares, such as one promise.
uint64_t nextLaterBatch();
uint64_t nextASAPBatch();

}  // namespace talvo::HxIdle
