#pragma once

// Helpers that build models from other models, and that call functions which the host has added.

#include "bridge/HxModel.h"

namespace talvo::DwUtils {

/// Returns a function that the host has added to a module. The name has the form "Module.function".
/// Raises an Error if there is no such function; `kind` is the word for it in the error message.
const Function& hostFunction(std::string_view name, std::string_view kind = "function");
/// Converts the result of a host function to a ModelSource. Raises an Error if the result is
/// neither a model nor a behaviour or promise.
ModelSource asModel(const Value& made);

/// Makers of sub-models, by selector.
using Makers = std::map<std::string, ModelMaker, std::less<>>;
/// Adds the makers of all sources to `target`. Raises an Error if a selector occurs
/// twice, or is in `target` already.
void aggregateModels(Makers& target, std::initializer_list<const Makers*> sources);

/// What `extendModel` adds to a base model, or replaces in it. The inherited members are the new
/// events and sub-models.
struct Extension : ModelMembers {
  /// Computes the new model's value from the base model's value.
  std::function<Value(const Value& value)> valueMapFn;
  /// The new model's value, if it doesn't depend on the base model's. Ignored if `valueMapFn` is
  /// set.
  AnyBehavior valueB;
  /// Extensions of the base model's own sub-models, by selector.
  std::map<std::string, Extension, std::less<>> extendedModels;
};

/// Returns a model with all events and sub-models of `base`, except those that the extension
/// replaces. Raises an Error if `extendedModels` has a selector that `base` doesn't have. If `base`
/// is a promise, the extension must have a `valueMapFn`, which is called with the promise's data,
/// and no events or sub-models. Otherwise the returned promise fails.
ModelSource extendModel(ModelSource base, Extension extension);

}  // namespace talvo::DwUtils
