#pragma once

// Helpers that convert the answers of live queries for screens.

#include <optional>

#include "indexstore/HxIndexStore.h"

namespace talvo {

/// Returns a behaviour that holds the result of calling `read` with the query's rows. `read` gets
/// std::nullopt until the index has answered. Closing the behaviour closes the query.
template <class... T, class F>
Behavior<T...> mapRowsB(const Behavior<Rows>& query, F read) {
  return Behavior<T...>(AnyBehavior(query->get()->closingMapB([read](Value answer) {
    using Answer = std::optional<Rows>;
    return read(Parameter<Rows>::fits(answer) ? Answer(Parameter<Rows>::read(answer)) : Answer());
  })));
}

/// Returns the value of one column in the first row. Absent until the index has answered, and while
/// there are no rows.
inline Behavior<Value> firstValueB(const Behavior<Rows>& query, size_t column = 0) {
  return mapRowsB<Value>(query, [column](const std::optional<Rows>& rows) {
    return rows ? (*rows)[0].value(column) : Value();
  });
}

/// Returns `LkReactive::callB(function, inputs)`. Closing it closes the inputs.
inline AnyBehavior closingCallB(NodeFunction function, const Values& inputs) {
  AnyBehavior result = LkReactive::callB(std::move(function), inputs);
  for (const Value& input : inputs) result->addCloseTarget(input.as<Closeable>());
  return result;
}

}  // namespace talvo
