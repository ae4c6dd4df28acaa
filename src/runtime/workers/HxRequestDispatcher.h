#pragma once

// The worker's side of messages: an init module registers a handler for each message that its
// worker answers.
//
//   HxRequestDispatcher::onMessage(albumTitle, [store](Uuid id) { return store->albumTitle(id); });
//
// Handlers take typed parameters (core/Call.h). What they return is the answer: a plain value,
// several as Values, nothing (the client gets true), an Outcome; a promise, whose outcome is the
// answer; an event or a behaviour, whose every value is one more answer until it ends. What they
// throw is an error answer.
//
// Requests are handled one at a time in the order in which they came. When the client doesn't want
// an answer any more, the promise's action or the node is closed.

#include "core/HxCloseSupport.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"
#include "runtime/workers/Ask.h"

namespace talvo {

/// What a handler gives for a request.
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
/// What the functions below come down to. Raises an Error when the message has no name, or no
/// handler.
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

/// Registers a handler, in place of an earlier one for the message (Ask.h). A request that its
/// client has canceled before its turn is skipped.
template <class R, class... P, Answers<R, P...> F>
void onMessage(const Ask<R(P...)>& message, F handler) {
  onMessageDo({message.name, handlerOf(std::move(handler))});
}
/// The same for what has to be done once it was asked for, such as writing.
template <class R, class... P, Answers<R, P...> F>
void onMessageNoCancel(const Ask<R(P...)>& message, F handler) {
  onMessageDo({message.name, handlerOf(std::move(handler)), Cancelable::no});
}

// The same for messages that are only known when the program runs.

template <Callback F>
void onMessage(std::string_view message, F handler) {
  onMessageDo({message, handlerOf(std::move(handler))});
}
template <Callback F>
void onMessageNoCancel(std::string_view message, F handler) {
  onMessageDo({message, handlerOf(std::move(handler)), Cancelable::no});
}

/// For handlers: closes the object as soon as the answer has been sent.
void deferredClose(Ref<Closeable> object);

std::vector<std::string> getInstalledMessages();

/// Counts requests and their times, for the diagnostic log.
void enableDiagnosticLogForRequestStats();
struct RequestStats {
  unsigned count = 0;
  unsigned errorCount = 0;
  unsigned cancelCount = 0;
  double min = 0;  ///< seconds that the handler took
  double max = 0;
  double total = 0;
};
/// Empty unless they are counted.
const std::map<std::string, RequestStats, std::less<>>& requestStats();

/// Makes the calling thread answer requests; every worker does so before its init module loads.
void serveThisThread();
/// Lets requests wait, in their order, until the promise has resolved: for a worker that can't work
/// as yet.
void holdUntil(const AnyPromise& ready);
/// Calls once every answer that a promise owes has been sent; or, with `no`, every one that can't
/// be canceled.
void whenAllAreAnswered(Cancelable which, std::function<void()> action);

}  // namespace HxRequestDispatcher

}  // namespace talvo
