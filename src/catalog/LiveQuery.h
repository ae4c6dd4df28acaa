#pragma once

// Helpers that convert the answers of live queries for screens.

#include <optional>

#include "indexstore/HxIndexStore.h"

namespace talvo {

/// Returns the rows in the value of a live query, or std::nullopt until the index has answered.
inline std::optional<Rows> rowsIn(const Value& answer) {
  return Parameter<Rows>::fits(answer) ? std::optional(Parameter<Rows>::read(answer))
                                       : std::nullopt;
}

/// Returns a behaviour that holds the result of calling `read` with the query's rows. `read` gets
/// std::nullopt until the index has answered. Closing the behaviour closes the query.
template <class... T, class F>
Behavior<T...> mapRowsB(const Behavior<Rows>& query, F read) {
  return Behavior<T...>(
      AnyBehavior(query->closingMapB([read](Value answer) { return read(rowsIn(answer)); })));
}

/// Returns the value of one column in the first row. Absent until the index has answered, and while
/// there are no rows.
template <class T>
Behavior<std::optional<T>> firstValueB(const Behavior<Rows>& query, size_t column = 0) {
  return mapRowsB<std::optional<T>>(query, [column](const std::optional<Rows>& rows) {
    return rows ? (*rows)[0].value(column) : Value();
  });
}

/// Returns `LkReactive::callB(function, inputs)`. Closing it closes the inputs.
template <class... T>
Behavior<T...> closingCallB(NodeFunction function, const Values& inputs) {
  const AnyBehavior result = LkReactive::callB(std::move(function), inputs);
  for (const Value& input : inputs) result->addCloseTarget(input.as<Closeable>());
  return Behavior<T...>(result);
}

}  // namespace talvo
