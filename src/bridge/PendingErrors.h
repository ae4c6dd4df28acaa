#pragma once

// Queues of errors that the user hasn't seen yet. Any thread can post an error that the user has to
// know of. One screen shows the queue and removes the errors that the user dismisses.
//
//   album->renameP(name)->observeP(TalErrors::postOnError(
//       {.title = fromZString("$$$/Albums/RenameErrorTitle=Could not rename album"),
//        .message = fromZString("$$$/Albums/RenameErrorMessage=Please try again.")}));
//
// There are two queues of the same kind: TalErrors, and TalvoErrors for the newer album models. The
// host can move TalvoErrors to a worker of its own: the chain of filters
// "TalvoErrors.messageProcessor" returns the name of that worker's init module, which has to call
// `installErrorsMessageHandlers`.
//
// A queue exists as long as a thread that has used it. It is never saved to disk.

#include "bridge/HxModel.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class ModuleRegistry;

struct PendingError {
  std::string title = {};  ///< short
  std::string message;     ///< what the user can do
  /// Empty, or "toast" for an error that is only shown briefly.
  std::string type = {};
  // Only set by the newer album models: a code for the kind of error, which never changes, and the
  // name of the album.
  std::string errorCode = {};
  std::string albumTitle = {};
};

namespace PendingErrors {

/// Registers the workers on which the two queues live.
void addWorkersTo(ModuleRegistry& registry);
/// Creates a queue on the calling worker, and handles all messages for it.
void installErrorsMessageHandlers();

void post(HxWorkerThread& queue, const PendingError& error);
void removeAll(HxWorkerThread& queue);
void printAfter(HxWorkerThread& queue, int64_t id);
/// Returns an error of the queue as one text: "Could not rename album: Please try again."
std::string textOf(const Table& error);
Ref<HxModel> model(HxWorkerThread& queue);

}  // namespace PendingErrors

/// Functions for one of the two queues. They can be called on any thread.
template <HxWorkerThread& (*queue)()>
struct ErrorsOf {
  static void post(const PendingError& error) { PendingErrors::post(queue(), error); }
  /// Removes all errors from the queue. Called when another user signs in on this device.
  static void removeAll() { PendingErrors::removeAll(queue()); }
  /// Prints the errors that come after the one with this id, now and from now on. For the end of a
  /// program: work that is still being completed can fail when no screen is left to show it.
  static void printAfter(int64_t id) { PendingErrors::printAfter(queue(), id); }
  static void postMessage(const std::string& text) { post({.message = text}); }
  /// Returns a callback for `observeP`, which posts `error` if the promise fails.
  static auto postOnError(const PendingError& error) {
    return [error](const Outcome& outcome) {
      if (outcome.isError()) post(error);
    };
  }
  /// Returns the model of the queue. Its value has the field `errorQueue`: a list of records with
  /// the fields of PendingError and an `id`, oldest first. The event "removeError" removes the
  /// error with an id.
  static Ref<HxModel> pendingErrorsModel() { return PendingErrors::model(queue()); }
};

namespace detail {
HxWorkerThread& talErrorsQueue();
HxWorkerThread& talvoErrorsQueue();
}  // namespace detail

using TalErrors = ErrorsOf<detail::talErrorsQueue>;
using TalvoErrors = ErrorsOf<detail::talvoErrorsQueue>;

}  // namespace talvo
