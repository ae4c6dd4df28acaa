#pragma once

// A worker thread, seen from a client: it runs one init module, has a state of its own, and answers
// requests. Handles of one name reach the same worker from every thread of the process; it starts
// with the first of them and ends after the last one has closed, once it has done what was asked of
// it.
//
//   auto store = make<HxWorkerThread>("HxDocStoreMessageProcessor", path);
//   Promise document = store->requestP("document", {id, slot});
//   Event changes = store->requestE("changes", {id});
//
// Values are copied: absent values, booleans, numbers, texts, tables of these, data blobs.

#include "core/HxCloseSupport.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"
#include "runtime/Ask.h"
#include "runtime/HxMessagingProcessor.h"

namespace talvo {

/// Names a message. The values of a secret one never reach a log:
/// `MessageName::secret("setToken")`.
struct MessageName {
  template <std::convertible_to<std::string_view> T>
  MessageName(const T& name) : name(name) {}
  template <class R>
  MessageName(const Asked<R>& message) : name(message.name), isSecret(message.isSecret) {}
  static MessageName secret(std::string_view name) {
    MessageName message(name);
    message.isSecret = true;
    return message;
  }
  std::string name;
  bool isSecret = false;
};

class HxWorkerThread final : public Closeable {
 public:
  /// A worker is named by its init module and an argument: absent, a text, or a promise of either.
  /// ":self:", without an argument, is the calling thread.
  explicit HxWorkerThread(std::string_view initModuleName, const Value& argument = {});

  /// ("data", true) once the worker answers, or the reason why it doesn't.
  AnyPromise threadIsReadyP();

  // Each of these raises an Error when the handle has closed. What was asked for outlives the
  // handle.

  /// One answer. The request is sent when somebody wants it, and canceled when nobody does any
  /// longer.
  AnyPromise requestP(MessageName message, Values values = {});
  /// A stream of answers, sent at once and canceled by closing or dropping the event.
  Event requestE(MessageName message, Values values = {});
  /// The same, held as a behaviour.
  AnyBehavior requestB(MessageName message, Values values = {}, Packed startingValue = {});

  // The same for declared messages (Ask.h).

  template <class R>
  AnswerAs<R> requestP(Asked<R> message) {
    return AnswerAs<R>(requestP(MessageName(message), std::move(message.values)));
  }
  template <class... T>
  Behavior<T...> requestB(Asked<Behavior<T...>> message, Packed startingValue = {}) {
    return Behavior<T...>(
        requestB(MessageName(message), std::move(message.values), std::move(startingValue)));
  }

  std::string_view className() const noexcept override { return "HxWorkerThread"; }

 protected:
  void onClose() override;

 private:
  void checkIsOpen(const char* operation) const;

  const std::string name_;
  AnyPromise loading_;  // of the processor, for an argument that is a promise
  Ref<class SharedProcessor> processor_;
};

}  // namespace talvo
