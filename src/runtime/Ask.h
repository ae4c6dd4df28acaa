#pragma once

// One thing that a worker can be asked, declared once for both sides:
//
//   inline constexpr Ask<Table(std::string_view id, std::string_view slot)> docValue{"docValue"};
//
//   Promise<Table> document = worker->requestP(docValue(id, slot));
//   HxRequestDispatcher::onMessage(docValue, [store](std::string_view id, std::string_view slot) {
//     return store->docValue(id, slot);
//   });
//
// Several values are declared as Promise<A, B>, a stream of answers as a Behavior. Arguments,
// handlers and answers that don't fit don't compile. The values of a message declared as
// {"storeTokens", kSecret} never reach a log.

#include "reactive/LkPromises.h"

namespace talvo {

inline constexpr bool kSecret = true;

/// A message with its values, to be answered by an R.
template <class R>
struct Asked {
  const char* name;
  bool isSecret;
  Values values;
};

template <class Signature>
struct Ask;
template <class R, class... P>
struct Ask<R(P...)> {
  const char* name;
  bool isSecret = false;
  Asked<R> operator()(const P&... values) const { return {name, isSecret, {Value(values)...}}; }
};

template <class R>
using AnswerAs = typename detail::PromisedFor<R, void>::Type;

/// Whether a handler takes what is asked and gives an R.
template <class F, class R, class... P>
concept Answers =
    Takes<F, Declared<P>...> && std::constructible_from<AnswerAs<R>, PromisedBy<F, void>>;

}  // namespace talvo
