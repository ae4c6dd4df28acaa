#pragma once

// Adds functions to a module, which scripts can then call. The script's values are converted to the
// types of the parameters (core/Call.h):
//
//   method(module, "close", [](Ref<Album> album) { album->close(); });
//   method(module, "rename", &Album::rename);    -- album:rename("Norway")

#include "core/ModuleRegistry.h"
#include "core/Outcome.h"

namespace talvo {

template <Callback F>
void method(Module& module, const char* name, F function) {
  module.functions.emplace(name, Function(std::move(function)));
}

/// Adds a method of a class. Scripts pass the object as the first argument.
template <class R, class C, class... P>
void method(Module& module, const char* name, R (C::*function)(P...)) {
  method(module, name, [function](Ref<C> object, std::remove_cvref_t<P>... values) -> R {
    return ((*object).*function)(values...);
  });
}

/// Returns a version of a function for scripts: it returns the values of the outcome, and raises an
/// error if the outcome isn't data.
template <class... P>
auto orFail(Outcome (*function)(P...)) {
  return [function](std::remove_cvref_t<P>... values) {
    return Values(function(values...).valuesOrThrow());
  };
}

}  // namespace talvo
