#pragma once

// Models made of models, and by functions of the host's.

#include "bridge/HxModel.h"

namespace talvo::DwUtils {

/// A function that the host has added to a module, named as "Module.function". Raises an Error that
/// calls it by its kind if there is none.
const Function& hostFunction(std::string_view name, std::string_view kind = "function");
/// What such a function has made: a model, a behaviour or a promise. Raises an Error for anything
/// else.
ModelSource asModel(const Value& made);

/// Adds the sub-model makers of the sources. Raises an Error for a selector that two of them
/// define.
using Makers = std::map<std::string, ModelMaker, std::less<>>;
void aggregateModels(Makers& target, std::initializer_list<const Makers*> sources);

/// What a model has beyond, or in place of, the one that it stands on: events and sub-models of its
/// own, and the following.
struct Extension : ModelMembers {
  /// The value, made of the base's value.
  std::function<Value(const Value& value)> valueMapFn;
  /// A value of its own; only without `valueMapFn`.
  AnyBehavior valueB;
  /// The base's sub-models of these selectors, extended.
  std::map<std::string, Extension, std::less<>> extendedModels;
};

/// A model that stands on another: every selector and event that the extension doesn't name is the
/// base's. A promise can have its data mapped, and nothing else.
ModelSource extendModel(ModelSource base, Extension extension);

}  // namespace talvo::DwUtils
