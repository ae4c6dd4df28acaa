#pragma once

// Live queries of a catalog's index, as screens show them.

#include <optional>

#include "indexstore/HxIndexStore.h"

namespace talvo {

/// Follows a query, and closes it. `read` gets the rows; nothing until the index has answered.
template <class... T, class F>
Behavior<T...> mapRowsB(const Behavior<Rows>& query, F read) {
  return Behavior<T...>(AnyBehavior(query->get()->closingMapB([read](Value answer) {
    using Answer = std::optional<Rows>;
    return read(Parameter<Rows>::fits(answer) ? Answer(Parameter<Rows>::read(answer)) : Answer());
  })));
}

/// A column of the first row; absent until there is one.
inline Behavior<Value> firstValueB(const Behavior<Rows>& query, size_t column = 0) {
  return mapRowsB<Value>(query, [column](const std::optional<Rows>& rows) {
    return rows ? (*rows)[0].value(column) : Value();
  });
}

}  // namespace talvo
