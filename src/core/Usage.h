#pragma once

// How to use a function that people call by its name: what its arguments are called, and what it is
// for, in a line. The arguments' types come from the function. Whatever takes a function for people
// takes these first, so nothing can be added without them:
//
//   model->onEvent("rename(name)", "gives the album another name",
//                  [title](std::string_view name) { title->set(name); });
//
// A parameter without a name, or a name without a parameter, doesn't compile.

#include <functional>
#include <span>

#include "core/Call.h"

namespace talvo {

namespace detail {

/// The names in the brackets of "rename(name, size)".
constexpr std::string_view namesIn(std::string_view call) {
  size_t open = call.find('(');
  return open == call.npos ? "" : call.substr(open + 1, call.size() - open - 2);
}
constexpr size_t countNames(std::string_view call) {
  std::string_view names = namesIn(call);
  size_t count = names.empty() ? 0 : 1;
  for (char c : names) count += c == ',';
  return count;
}

template <class Parameters>
inline constexpr ParameterCheck* kChecks = nullptr;
template <class... P>
inline constexpr ParameterCheck kChecks<std::tuple<P...>>[] = {checkOf<P>()..., {}};

}  // namespace detail

/// "rename(name, size)", or "refresh" for a callable without parameters.
template <class F>
struct CallText {
  consteval CallText(const char* text) : text(text) {
    if (detail::countNames(text) != std::tuple_size_v<ParametersOf<F>>)
      throw "Name each parameter of the function in the brackets";
  }
  std::string_view text;
};
/// A line that isn't empty.
struct Purpose {
  consteval Purpose(const char* text) : text(text) {
    if (std::string_view(text).empty()) throw "Say what it is for";
  }
  std::string_view text;
};

class Usage {
 public:
  template <class F>
  Usage(CallText<F> call, Purpose purpose)
      : purpose(purpose.text),
        call_(call.text),
        checks_(detail::kChecks<ParametersOf<F>>, std::tuple_size_v<ParametersOf<F>>) {}

  std::string_view name() const noexcept { return call_.substr(0, call_.find('(')); }
  /// "rename(name: string, [size: number], others...)"; the brackets mean that it may be left out.
  std::string toText() const;
  /// What is wrong with the values, and what would be right; empty when they fit.
  std::string misfitOf(Args values) const;

  std::string_view purpose;

 private:
  std::string_view call_;
  std::span<const detail::ParameterCheck> checks_;
};

/// A function with its usage, which gives an R; called with values as they come.
template <class R>
class Described {
 public:
  template <Callback F>
  Described(CallText<std::type_identity_t<F>> call, Purpose purpose, F function)
      : Described(Usage(call, purpose), [function = std::move(function)](Args values) mutable {
          if constexpr (std::is_void_v<ResultOf<F>>) {
            callFitting(function, values);
            return R();
          } else {
            return R(callFitting(function, values));
          }
        }) {}
  /// The function gets what fits the usage.
  Described(Usage usage, std::function<R(Args)> function)
      : usage(usage), function_(std::move(function)) {}

  /// Raises an Error that says what would be right when the values don't fit.
  R operator()(Args values) const {
    if (std::string misfit = usage.misfitOf(values); !misfit.empty()) throw Error(misfit);
    return function_(values);
  }

  Usage usage;

 private:
  std::function<R(Args)> function_;
};

}  // namespace talvo
