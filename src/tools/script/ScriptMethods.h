#pragma once

// Gives a module functions that scripts call, with values as they come (core/Call.h):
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

/// The object comes first.
template <class R, class C, class... P>
void method(Module& module, const char* name, R (C::*function)(P...)) {
  method(module, name, [function](Ref<C> object, std::remove_cvref_t<P>... values) -> R {
    return ((*object).*function)(values...);
  });
}

/// Whatever goes wrong is an error of the script.
template <class... P>
auto orFail(Outcome (*function)(P...)) {
  return [function](std::remove_cvref_t<P>... values) {
    return Values(function(values...).valuesOrThrow());
  };
}

}  // namespace talvo
