#pragma once

// From promises to events and behaviours, and back.

#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo::LkReactivePromiseBridge {

/// Holds the starting value until the promise has an outcome, then its data or error. Wants the
/// outcome as long as it is open. Raises an Error for a promise that has ended neither with data
/// nor with an error.
AnyBehavior promiseToBehavior(const AnyPromise& promise, Packed startingValue = {});
template <class... T>
requires(sizeof...(T) > 0 && (!std::is_void_v<T> &&
                              ...)) Behavior<T...> promiseToBehavior(const Promise<T...>& promise) {
  return Behavior<T...>(promiseToBehavior(AnyPromise(promise)));
}

/// Sends the promise's data or error and ends; what is there already, with the next batch of
/// deferred work. Wants the outcome at once.
Event promiseToEvent(const AnyPromise& promise);

/// The first values of the behaviour, now or later, that pass the test. An error of the behaviour
/// is the outcome's; when the behaviour ends first, the promise is canceled.
AnyPromise behaviorToPromise(const AnyBehavior& behavior, NodeFunction test);
template <class... T, Takes<T...> F>
requires(sizeof...(T) > 0) Promise<T...> behaviorToPromise(const Behavior<T...>& behavior, F test) {
  return Promise<T...>(behaviorToPromise(AnyBehavior(behavior), NodeFunction(std::move(test))));
}

}  // namespace talvo::LkReactivePromiseBridge

namespace talvo {

template <class... T>
AnyBehavior PromiseMethods<T...>::untilResolvedB(Packed value) const {
  return LkReactivePromiseBridge::promiseToBehavior(self(), std::move(value));
}

}  // namespace talvo
