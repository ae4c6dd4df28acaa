#pragma once

// Functions that remember.

#include "core/WeakCache.h"

namespace talvo {

/// Calls its function once for each argument and remembers what that gave: plain results until they
/// are forgotten, objects as a WeakCache does. An error isn't remembered.
template <Callback F>
requires(std::tuple_size_v<ParametersOf<F>> == 1) class MemoizedFunction {
 public:
  using Argument = std::tuple_element_t<0, ParametersOf<F>>;
  using Result = std::remove_cvref_t<ResultOf<F>>;

  explicit MemoizedFunction(F function) : function_(std::move(function)) {}

  Result operator()(const Argument& argument) {
    Value key(argument);
    if (std::optional<Value> known = results_.find(key)) return Parameter<Result>::read(*known);
    Result result = function_(argument);
    results_.put(key, Value(result));
    return result;
  }
  void forget(const Argument& argument) { results_.forget(Value(argument)); }

 private:
  F function_;
  WeakTable results_;
};

namespace LkFunctionUtils {

template <class F>
MemoizedFunction<F> memoizeFn(F function) {
  return MemoizedFunction<F>(std::move(function));
}

}  // namespace LkFunctionUtils

}  // namespace talvo
