#pragma once

// `Ask` declares a request that a worker answers. Client and worker share the declaration:
//
//   inline constexpr Ask<Table(std::string_view id, std::string_view slot)> docValue{"docValue"};
//
//   Promise<Table> document = worker->requestP(docValue(id, slot));
//   HxRequestDispatcher::onMessage(docValue, [store](std::string_view id, std::string_view slot) {
//     return store->docValue(id, slot);
//   });
//
// An answer with several values is declared as Promise<A, B>, a stream of answers as a Behavior or
// an Event, and an answer without a value as void. Arguments, handlers and answers of other types
// don't compile. A message declared as {"storeTokens", kSecret} never shows its values in a log.

#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

inline constexpr bool kSecret = true;

/// The name of a message. If it is secret, neither its values nor those of its answers appear in a
/// log.
struct MessageName {
  template <std::convertible_to<std::string_view> T>
  MessageName(const T& name) : name(name) {}
  static MessageName secret(std::string_view name) {
    MessageName message(name);
    message.isSecret = true;
    return message;
  }
  std::string name;
  bool isSecret = false;
};

/// A request: a message with its values. R is the type of the answer.
template <class R>
struct Asked {
  MessageName name;
  Values values;
};

template <class Signature>
struct Ask;
template <class R, class... P>
struct Ask<R(P...)> {
  const char* name;
  bool isSecret = false;
  Asked<R> operator()(const P&... values) const {
    return {isSecret ? MessageName::secret(name) : name, {Value(values)...}};
  }
};

/// Whether R is a stream of answers, which continues until one side ends it.
template <class R>
concept Stream = std::convertible_to<R, Event>;

template <class R>
using AnswerAs = typename detail::PromisedFor<R, void>::Type;

/// Whether F can handle a request with parameters P and an answer of type R.
template <class F, class R, class... P>
concept Answers = Callback<F> && detail::takesAll<Declared<P>...>(
    std::type_identity<ParametersOf<F>>(),
    std::make_index_sequence<std::tuple_size_v<ParametersOf<F>>>()) &&
    std::constructible_from<AnswerAs<R>, PromisedBy<F, void>>;

}  // namespace talvo
