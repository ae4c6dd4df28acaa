#pragma once

// Defers work on the same thread. The work never runs inside the call that defers it. An error in
// one function doesn't stop the others, and is printed (see Universe::guarded). An empty function
// is ignored.
//
// `doLater` and `doASAP` collect functions in a batch. The thread sends itself one notification for
// each batch, "HxIdle_doLater" or "HxIdle_doASAP", and runs the batch when that arrives. Handlers
// for notifications (Universe::addMessageHandler) see these too.

#include <cstdint>
#include <functional>

namespace talvo::HxIdle {

/// Runs the function when the thread has nothing else to do. Each idle step runs one such function,
/// in the order in which they were added.
void onIdleDo(std::function<void()> work);
/// Runs the function with its batch, after the messages that were waiting when the batch began.
void doLater(std::function<void()> work);
/// Runs the function with its batch, at the beginning of the thread's next round (Universe::round),
/// before the ordinary messages.
void doASAP(std::function<void()> work);

/// Returns the number of the batch that the next call of `doLater` joins. Lets callers share
/// something within a batch, such as one promise.
uint64_t nextLaterBatch();
/// Returns the number of the batch that the next call of `doASAP` joins.
uint64_t nextASAPBatch();

}  // namespace talvo::HxIdle
