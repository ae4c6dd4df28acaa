#pragma once

// A worker thread, seen from a client: it runs one init module, has a state of its own, and answers
// requests. Handles of one name reach the same worker from every thread of the process; it starts
// with the first of them and ends after the last one has closed, once it has done what was asked of
// it.
//
//   auto store = make<HxWorkerThread>("HxDocStoreMessageProcessor", path);
//   Promise<Table> document = store->requestP(docValue(id, slot));
//
// Who asks again and again keeps the handle, so that the worker doesn't start anew each time: as a
// member, or in a ModuleState (core/Universe.h) for functions.
//
// What a worker can be asked is declared once, for both sides (Ask.h). Values are copied: absent
// values, booleans, numbers, texts, tables of these, data blobs.
//
// When a worker can't start, such as in a test that lacks its folder's modules, requests end with
// "Request was orphaned by worker thread", and the console tells why.

#include "core/HxCloseSupport.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"
#include "runtime/workers/Ask.h"
#include "runtime/workers/HxMessagingProcessor.h"

namespace talvo {

class HxWorkerThread final : public Closeable {
 public:
  /// A worker is named by its init module and an argument: absent, a text, or a promise of either.
  /// ":self:", without an argument, is the calling thread.
  explicit HxWorkerThread(std::string_view initModuleName, const Value& argument = {});

  /// True once the worker answers; an error when it can't start.
  Promise<bool> threadIsReadyP();

  /// The worker is to give up what it was started for, such as a store that is deleted. It goes on
  /// for the clients that it has; who comes from now on gets a fresh one, once these have left.
  void retire();

  // Each of these raises an Error when the handle has closed. What was asked for outlives the
  // handle.

  /// One answer. The request is sent when somebody wants it, and canceled when nobody does any
  /// longer.
  template <class R>
  requires(!Stream<R>) AnswerAs<R> requestP(Asked<R> message) {
    return AnswerAs<R>(requestP(std::move(message.name), std::move(message.values)));
  }
  /// A stream of answers, sent at once and canceled by closing or dropping the event.
  template <Stream R>
  Event requestE(Asked<R> message) {
    return requestE(std::move(message.name), std::move(message.values));
  }
  /// The same, held as a behaviour. It has no value at first unless it is given one.
  template <class... T>
  Behavior<T...> requestB(Asked<Behavior<T...>> message, Packed startingValue = {}) {
    return Behavior<T...>(
        requestB(std::move(message.name), std::move(message.values), std::move(startingValue)));
  }

  // The same for messages that are only known when the program runs.

  AnyPromise requestP(MessageName message, Values values = {});
  Event requestE(MessageName message, Values values = {});
  AnyBehavior requestB(MessageName message, Values values = {}, Packed startingValue = {});

  /// A starting value that is absent; that is more than none.
  static inline constinit const Value kNilValue{};

  std::string_view className() const noexcept override { return "HxWorkerThread"; }

 protected:
  void onClose() override;

 private:
  void checkIsOpen(const char* operation) const;

  const std::string name_;  // with the argument, unless that is a promise
  Traceback created_;       // in debug mode
  AnyPromise loading_;      // of the processor, for an argument that is a promise
  Ref<class SharedProcessor> processor_;
};

}  // namespace talvo
