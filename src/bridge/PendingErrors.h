#pragma once

// What failed in the background, until the user has seen it. Whatever fails that a person has to
// know of is posted to a queue, from any thread; one screen shows the queue and dismisses entries.
//
//   album->renameP(name)->observeP(TalErrors::postOnError(
//       {.title = fromZString("$$$/Albums/RenameErrorTitle=Could not rename album"),
//        .message = fromZString("$$$/Albums/RenameErrorMessage=Please try again.")}));
//
// Two queues are alike: TalErrors, and TalvoErrors for the newer album models. The host may give
// the latter to a worker of its own, which calls `installErrorsMessageHandlers`: it names that
// worker's init module through the chain of filters "TalvoErrors.messageProcessor".
//
// A queue lives as long as a thread that has used it. It is never stored.

#include "bridge/HxModel.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class ModuleRegistry;

struct PendingError {
  std::string title = {};  ///< short
  std::string message;     ///< what the user can do
  /// "toast" for a brief notice.
  std::string type = {};
  // Of the newer models: a stable name for the kind of failure, and the album that it concerns.
  std::string errorCode = {};
  std::string albumTitle = {};
};

namespace PendingErrors {

/// The workers that have the queues.
void addWorkersTo(ModuleRegistry& registry);
/// Makes the calling worker one that has a queue.
void installErrorsMessageHandlers();

void post(HxWorkerThread& queue, const PendingError& error);
void removeAll(HxWorkerThread& queue);
Ref<HxModel> model(HxWorkerThread& queue);

}  // namespace PendingErrors

/// One of the two queues, from any thread.
template <HxWorkerThread& (*queue)()>
struct ErrorsOf {
  static void post(const PendingError& error) { PendingErrors::post(queue(), error); }
  /// For when somebody else uses the device.
  static void removeAll() { PendingErrors::removeAll(queue()); }
  static void postMessage(const std::string& text) { post({.message = text}); }
  /// To observe a promise with: posts the error if it fails.
  static auto postOnError(const PendingError& error) {
    return [error](const Outcome& outcome) {
      if (outcome.isError()) post(error);
    };
  }
  /// Its value has the `errorQueue`: a list of records with the fields above and an `id`, the
  /// oldest first. The event "removeError" takes such an id.
  static Ref<HxModel> pendingErrorsModel() { return PendingErrors::model(queue()); }
};

namespace detail {
HxWorkerThread& talErrorsQueue();
HxWorkerThread& talvoErrorsQueue();
}  // namespace detail

using TalErrors = ErrorsOf<detail::talErrorsQueue>;
using TalvoErrors = ErrorsOf<detail::talvoErrorsQueue>;

}  // namespace talvo
