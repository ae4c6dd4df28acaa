#pragma once

// Converts promises to events and behaviours, and a behaviour to a promise.

#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo::LkReactivePromiseBridge {

/// Returns a behaviour that holds `startingValue` until the promise resolves, and then its data or
/// error. If the promise is canceled, the behaviour keeps `startingValue` and ends. Requests the
/// promise's outcome until the behaviour is closed. Raises an Error if the promise has already
/// resolved with something else than data or an error, such as a cancel.
AnyBehavior promiseToBehavior(const AnyPromise& promise, Packed startingValue = {});
template <class... T>
requires(sizeof...(T) > 0 && (!std::is_void_v<T> && ...))
    Behavior<T...> promiseToBehavior(const Promise<T...>& promise, Packed startingValue = {}) {
  return Behavior<T...>(promiseToBehavior(AnyPromise(promise), std::move(startingValue)));
}

/// Returns an event that sends the promise's data or error once, and then ends. If the promise is
/// canceled, the event ends without sending anything. If the promise has already resolved, all this
/// happens with the next batch of deferred work, so that the caller can listen first. Requests the
/// promise's outcome immediately.
Event promiseToEvent(const AnyPromise& promise);

/// Returns a promise that resolves with the first value of the behaviour, beginning with the
/// current one, for which `test` returns neither false nor an absent value. Skips absent and
/// unknown values that `test` can't take. If the behaviour gets an error before that, the promise
/// resolves with the error. If the behaviour ends before that, the promise is canceled.
AnyPromise behaviorToPromise(const AnyBehavior& behavior, NodeFunction test);
template <class... T, Takes<T...> F>
requires(sizeof...(T) > 0) Promise<T...> behaviorToPromise(const Behavior<T...>& behavior, F test) {
  return Promise<T...>(behaviorToPromise(AnyBehavior(behavior), NodeFunction(std::move(test))));
}

}  // namespace talvo::LkReactivePromiseBridge

namespace talvo {

template <class... T>
Behavior<T...> PromiseMethods<T...>::untilResolvedB(Packed value) const {
  return LkReactivePromiseBridge::promiseToBehavior(self(), std::move(value));
}

}  // namespace talvo
