#pragma once

// The worker's side of requests: an init module registers a handler for each message that its
// worker answers.
//
//   HxRequestDispatcher::onMessage(albumTitle, [store](Uuid id) { return store->albumTitle(id); });
//
// Handlers take typed parameters (core/Call.h). The answer depends on what the handler returns:
// - a plain value, several as Values, or an Outcome: these are the answer;
// - nothing: the client gets true;
// - a promise: its outcome is the answer;
// - an event or a behaviour: each of its values is sent as an answer, until it ends.
//
// If the handler throws, the client gets an error.
//
// Requests are handled one at a time, in the order in which they arrive. If the client cancels a
// request, the worker stops waiting for the promise, or closes the event or behaviour.

#include "core/HxCloseSupport.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"
#include "runtime/workers/Ask.h"

namespace talvo {

/// The answer of a handler: the values of `node`, or the outcome of `promise`. If both are null,
/// `outcome` is the answer.
class Answer {
 public:
  /// True, for a handler that returns nothing.
  Answer() : outcome(Outcome::data(true)) {}
  Answer(Outcome outcome) : outcome(std::move(outcome)) {}
  Answer(AnyPromise promise) : promise(std::move(promise)) {}
  Answer(Event node) : node(std::move(node)) {}
  Answer(const AnyBehavior& node) : node(node) {}

  Outcome outcome = Outcome::canceled();
  AnyPromise promise;
  Event node;
};

namespace HxRequestDispatcher {

enum class Cancelable : bool { no, yes };
using Handler = std::function<Answer(Args values)>;
struct Registration {
  std::string_view message;
  Handler handler;
  Cancelable cancelable = Cancelable::yes;
};
/// Registers a handler; the functions below all call this one. Raises an Error if the message has
/// no name or no handler.
void onMessageDo(Registration registration);

template <Callback F>
Handler handlerOf(F callable) {
  return [callable = std::move(callable)](Args values) mutable -> Answer {
    using R = std::remove_cvref_t<ResultOf<F>>;
    if constexpr (std::is_void_v<R>) {
      callWith(callable, values);
      return {};
    } else if constexpr (std::is_convertible_v<R, Answer>) {
      return callWith(callable, values);
    } else {
      return Outcome("data", callForValues(callable, values));
    }
  };
}

/// Registers a handler for a message (Ask.h), and replaces an earlier one. It isn't called for
/// requests that have been canceled before their turn.
template <class R, class... P, Answers<R, P...> F>
void onMessage(const Ask<R(P...)>& message, F handler) {
  onMessageDo({message.name, handlerOf(std::move(handler))});
}
/// Registers a handler that is also called for requests that were canceled before their turn. For
/// requests that have to be carried out in any case, such as writing.
template <class R, class... P, Answers<R, P...> F>
void onMessageNoCancel(const Ask<R(P...)>& message, F handler) {
  onMessageDo({message.name, handlerOf(std::move(handler)), Cancelable::no});
}

// `onMessage` and `onMessageNoCancel` for messages whose names are only known at runtime.

template <Callback F>
void onMessage(std::string_view message, F handler) {
  onMessageDo({message, handlerOf(std::move(handler))});
}
template <Callback F>
void onMessageNoCancel(std::string_view message, F handler) {
  onMessageDo({message, handlerOf(std::move(handler)), Cancelable::no});
}

/// Called by a handler to close an object as soon as the handler has returned and its answer has
/// been sent. If the handler returns a promise, the object is closed without waiting for it.
void deferredClose(Ref<Closeable> object);

/// Returns the names of the messages for which this thread has a handler.
std::vector<std::string> getInstalledMessages();

/// From now on, counts this thread's requests and measures their times, for the diagnostic log.
void enableDiagnosticLogForRequestStats();
struct RequestStats {
  unsigned count = 0;
  unsigned errorCount = 0;
  unsigned cancelCount = 0;
  double min = 0;  ///< seconds that the handler took
  double max = 0;
  double total = 0;
};
/// This thread's statistics by message. Empty unless they have been enabled.
const std::map<std::string, RequestStats, std::less<>>& requestStats();

/// Makes the calling thread answer requests. Every worker does this before it loads its init
/// module.
void serveThisThread();
/// Delays all requests until the promise has resolved, for a worker that isn't ready yet.
void holdUntil(const AnyPromise& ready);
/// Calls `action` once, when no request is waiting for a promise any more. If `which` is `yes`, all
/// requests count; if it is `no`, only those that can't be canceled. A later call with the same
/// `which` replaces an action that hasn't been called yet.
void whenAllAreAnswered(Cancelable which, std::function<void()> action);

}  // namespace HxRequestDispatcher

}  // namespace talvo
