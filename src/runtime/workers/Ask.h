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
// Several values are declared as Promise<A, B>, answers that go on as a Behavior or an Event, no
// answer but the end as void. Arguments, handlers and answers that don't fit don't compile. The
// values of a message declared as {"storeTokens", kSecret} never reach a log.

#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

inline constexpr bool kSecret = true;

/// Names a message. The values of a secret one reach no log, nor do those of its answers.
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

/// A message with its values, to be answered by an R.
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

/// Whether answers go on until somebody ends them.
template <class R>
concept Stream = std::convertible_to<R, Event>;

template <class R>
using AnswerAs = typename detail::PromisedFor<R, void>::Type;

/// Whether a handler takes what is asked, needs nothing else, and gives an R.
template <class F, class R, class... P>
concept Answers = Callback<F> && detail::takesAll<Declared<P>...>(
    std::type_identity<ParametersOf<F>>(),
    std::make_index_sequence<std::tuple_size_v<ParametersOf<F>>>()) &&
    std::constructible_from<AnswerAs<R>, PromisedBy<F, void>>;

}  // namespace talvo
