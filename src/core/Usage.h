#pragma once

// Describes a function that people call by its name: the names of its arguments, and in one line
// what it does. The arguments' types are taken from the function. Registering such a function
// requires this description:
//
//   model->onEvent("rename(name)", "gives the album another name",
//                  [title](std::string_view name) { title->set(name); });
//
// The code doesn't compile unless each parameter has a name and each name has a parameter.

#include <functional>
#include <span>

#include "core/Call.h"

namespace talvo {

namespace detail {

/// Returns the names between the brackets of "rename(name, size)".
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

/// How a function is called: "rename(name, size)", or just "refresh" if it has no parameters.
template <class F>
struct CallText {
  consteval CallText(const char* text) : text(text) {
    if (detail::countNames(text) != std::tuple_size_v<ParametersOf<F>>)
      throw "Name each parameter of the function in the brackets";
  }
  std::string_view text;
};
/// One line that says what a function does. It must not be empty.
struct Purpose {
  consteval Purpose(const char* text) : text(text) {
    if (std::string_view(text).empty()) throw "Say what it is for";
  }
  std::string_view text;
};

/// The name, parameters and purpose of a function.
class Usage {
 public:
  template <class F>
  Usage(CallText<F> call, Purpose purpose)
      : purpose(purpose.text),
        call_(call.text),
        checks_(detail::kChecks<ParametersOf<F>>, std::tuple_size_v<ParametersOf<F>>) {}

  std::string_view name() const noexcept { return call_.substr(0, call_.find('(')); }
  /// Returns the name and the typed arguments, such as "rename(name: string, [size: number],
  /// others...)". Square brackets mark an argument that can be left out.
  std::string toText() const;
  /// Returns an error message if the function can't be called with these values. The message also
  /// says how to call the function. Returns an empty text if the values fit.
  std::string misfitOf(Args values) const;

  std::string_view purpose;

 private:
  std::string_view call_;
  std::span<const detail::ParameterCheck> checks_;
};

/// A function that returns an R, together with its usage. It is called with values whose types
/// aren't known at compile time.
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
  /// `function` is only called with values that fit the usage.
  Described(Usage usage, std::function<R(Args)> function)
      : usage(usage), function_(std::move(function)) {}

  /// Calls the function. Raises an Error that says how to call it if the values don't fit.
  R operator()(Args values) const {
    if (std::string misfit = usage.misfitOf(values); !misfit.empty()) throw Error(misfit);
    return function_(values);
  }

  Usage usage;

 private:
  std::function<R(Args)> function_;
};

}  // namespace talvo
