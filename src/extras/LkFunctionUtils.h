#pragma once

// Functions that create other functions, or that cache results.

#include "core/LkTableUtils.h"
#include "core/Takes.h"
#include "core/WeakCache.h"
#include "reactive/LkReactive.h"

namespace talvo {

/// Calls its function once for each argument, and caches the result. Plain results stay until they
/// are forgotten, objects only as long as in a WeakCache. Errors aren't cached. A std::string_view
/// is returned as a std::string.
template <Callback F>
requires(std::tuple_size_v<ParametersOf<F>> == 1) class MemoizedFunction {
 public:
  using Argument = std::tuple_element_t<0, ParametersOf<F>>;
  using Result = Declared<ResultOf<F>>;

  explicit MemoizedFunction(F function) : function_(std::move(function)) {}

  Result operator()(const Argument& argument) {
    Value key(argument);
    if (std::optional<Value> known = results_.find(key)) return Parameter<Result>::read(*known);
    Result result(function_(argument));
    results_.put(key, Value(result));
    return result;
  }
  void forget(const Argument& argument) { results_.forget(Value(argument)); }

 private:
  F function_;
  WeakTable results_;
};

namespace LkFunctionUtils {

namespace detail {
struct FieldExtractor {
  Value operator()(const Value& table) const { return LkTableUtils::derefOpt(table, field); }
  Value field;
};
Value singletonOf(Closeable& object, const std::string& name, const std::function<Value()>& make);
template <class N>
N existing(N node) {
  if (!node) throw Error("singleton didn't create a value ... surprise!");
  return node;
}
}  // namespace detail

/// Accepts any arguments, and returns nothing.
inline constexpr auto nop = [](Args) {};
/// Accepts any arguments, and returns them.
inline constexpr auto identity = [](Args values) { return Values(values); };
/// Returns a function that always returns these values.
inline Function constantFn(const Values& values) {
  return Function([values](Args) { return values; });
}
/// Returns a function that calls `function` with `first` in front of its own arguments.
inline Function bind1stFn(const Function& function, const Value& first) {
  return Function([function, first](Args rest) {
    Values arguments{first};
    arguments.append(rest);
    return function(Args(arguments));
  });
}
/// Returns a function that returns this field of a table.
inline auto fieldExtractorFn(const Value& field) {
  if (field.isAbsent()) throw Error("nil field selectors are not allowed");
  return detail::FieldExtractor{field};
}
/// If `fieldExtractorFn` has created the function, returns the field. Otherwise returns
/// std::nullopt.
inline std::optional<Value> isFieldExtractorFn(const std::function<Value(const Value&)>& function) {
  auto* extractor = function.target<detail::FieldExtractor>();
  return extractor ? std::optional(extractor->field) : std::nullopt;
}

template <class F>
MemoizedFunction<F> memoizeFn(F function) {
  return MemoizedFunction<F>(std::move(function));
}

/// Adds a member to objects of another class. Returns a function that returns the member's value
/// for an object. When it is called for the first time for an object, it creates the value with
/// `make(object)`. Members with the same name share their value.
///
///   const auto coverB = makeSingletonMemberFnB([](Album& album) { ... }, "coverB");
///   coverB(*album)->onDataB(...);
template <class F>
requires(std::tuple_size_v<ParametersOf<F>> == 1) auto makeSingletonMemberFn(F make,
                                                                             std::string name) {
  return [make = std::move(make),
          name = std::move(name)](std::tuple_element_t<0, ParametersOf<F>>& object) {
    const Value value = detail::singletonOf(object, name, [&] { return Value(make(object)); });
    return Parameter<Declared<ResultOf<F>>>::read(value);
  };
}
/// Like `makeSingletonMemberFn`, for a member that is an event. Each caller gets a relay of its
/// own, which it may close.
template <class F>
auto makeSingletonMemberFnE(F make, std::string name) {
  return [member = makeSingletonMemberFn(std::move(make), std::move(name))](auto& object) {
    return detail::existing(member(object))->relayE();
  };
}
/// Like `makeSingletonMemberFnE`, for a member that is a behaviour.
template <class F>
auto makeSingletonMemberFnB(F make, std::string name) {
  return [member = makeSingletonMemberFn(std::move(make), std::move(name))](auto& object) {
    return detail::existing(member(object))->relayB();
  };
}

}  // namespace LkFunctionUtils

}  // namespace talvo
