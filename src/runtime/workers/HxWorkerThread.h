#pragma once

// A client's handle to a worker thread. A worker runs one init module, has its own state, and
// answers requests. Handles with the same name and argument reach the same worker, from every
// thread of the process. The worker starts with the first handle. It ends when the last one has
// closed and all requests are done.
//
//   auto store = make<HxWorkerThread>("HxDocStoreMessageProcessor", path);
//   Promise<Table> document = store->requestP(docValue(id, slot));
//
// Keep the handle if you need the worker repeatedly, so that it doesn't start anew each time. An
// object keeps it as a member, a function in a ModuleState (core/Universe.h).
//
// The requests of a worker are declared once, for both sides (Ask.h). Their values are copied. They
// can be absent values, booleans, numbers, texts, data blobs, and tables of these.
//
// If a worker can't start, requests end with the error "Request was orphaned by worker thread", and
// the console says why. In a test, the modules of the worker's folder may be missing.

#include "core/HxCloseSupport.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"
#include "runtime/workers/Ask.h"
#include "runtime/workers/HxMessagingProcessor.h"

namespace talvo {

class HxWorkerThread final : public Closeable {
 public:
  /// Connects to the worker with this init module and argument, and starts it if necessary. The
  /// argument is absent, a text, or a promise of either. The name ":self:", without an argument, is
  /// the calling thread.
  explicit HxWorkerThread(std::string_view initModuleName, const Value& argument = {});

  /// Resolves with true when the worker has started. Resolves with an error if it can't start.
  Promise<bool> threadIsReadyP();

  /// Reserves the worker for its current clients, for example because its store is being deleted.
  /// New clients get a new worker, which starts when the current clients have left.
  void retire();

  // These raise an Error if the handle has closed. Closing it later doesn't affect the request.

  /// Sends a request that has one answer. It is only sent when somebody requests the promise's
  /// outcome, and canceled when nobody does any more.
  template <class R>
  requires(!Stream<R>) AnswerAs<R> requestP(Asked<R> message) {
    return AnswerAs<R>(requestP(std::move(message.name), std::move(message.values)));
  }
  /// Sends a request that has a stream of answers. It is sent immediately. Closing or dropping the
  /// event cancels it.
  template <Stream R>
  Event requestE(Asked<R> message) {
    return requestE(std::move(message.name), std::move(message.values));
  }
  /// Like `requestE`, but the result holds the latest answer. Before the first answer it holds
  /// `startingValue`, or no value if that isn't given.
  template <class... T>
  Behavior<T...> requestB(Asked<Behavior<T...>> message, Packed startingValue = {}) {
    return Behavior<T...>(
        requestB(std::move(message.name), std::move(message.values), std::move(startingValue)));
  }

  // The same functions, for messages whose names are only known at runtime.

  AnyPromise requestP(MessageName message, Values values = {});
  Event requestE(MessageName message, Values values = {});
  AnyBehavior requestB(MessageName message, Values values = {}, Packed startingValue = {});

  /// For `requestB`: makes the behaviour start with an absent value. Without a starting value, it
  /// starts without any value.
  static inline constinit const Value kNilValue{};

  std::string_view className() const noexcept override { return "HxWorkerThread"; }

 protected:
  void onClose() override;

 private:
  void checkIsOpen(const char* operation) const;

  const std::string name_;  // with the argument, unless that is a promise
  Traceback created_;       // in debug mode
  AnyPromise loading_;      // brings the processor, if the argument is a promise
  Ref<class SharedProcessor> processor_;
};

}  // namespace talvo
