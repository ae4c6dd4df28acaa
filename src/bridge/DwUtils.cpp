#include "bridge/DwUtils.h"

#include "core/ModuleRegistry.h"
#include "core/Universe.h"

namespace talvo::DwUtils {

const Function& hostFunction(std::string_view name, std::string_view kind) {
  const size_t dot = name.find('.');
  const std::string_view module = name.substr(0, dot);
  if (dot != name.npos && Universe::current().process().modules().has(module))
    if (auto* function = ModuleRegistry::load(module).function(name.substr(dot + 1)))
      return *function;
  throw Error("There is no " + std::string(kind) + " " + std::string(name));
}

ModelSource asModel(const Value& made) {
  if (auto* model = made.as<HxModel>()) return Ref(model);
  if (auto* valueB = made.as<BehaviorNode>()) return AnyBehavior(valueB);
  if (auto* promise = made.as<LkPromise>()) return AnyPromise(promise);
  throw Error("valueB should be a behavior");
}

void aggregateModels(Makers& target, std::initializer_list<const Makers*> sources) {
  for (const Makers* source : sources)
    for (auto& [selector, maker] : *source)
      if (!target.emplace(selector, maker).second)
        throw Error("Duplicate model definition for : " + selector);
}

ModelSource extendModel(ModelSource base, Extension extension) {
  constexpr const char* kNoBase = "attempt to extend a nil model or non-existant submodel";
  if (!base.model && !base.promise) throw Error(kNoBase);
  if (!base.model) {
    if (!extension.valueMapFn || !extension.models.empty() || !extension.extendedModels.empty() ||
        !extension.events.empty())
      return LkPromises::resolvedPromiseP(Outcome::error(
          "Neither submodels nor events are allowed when extending a promise-based model"));
    ModelSource mapped(AnyPromise(base.promise->mapDataP(
        [map = std::move(extension.valueMapFn)](Value value) { return map(value); })));
    mapped.isWork = base.isWork;
    return mapped;
  }

  Behavior baseValue = base.model->valueB;
  auto model =
      make<HxModel>(extension.valueMapFn ? baseValue->closingMapB(std::move(extension.valueMapFn))
                    : extension.valueB   ? extension.valueB
                                         : baseValue);
  model->addCloseTarget(base.model);
  model->keep(base.model);
  model->events = std::move(extension.events);
  model->events.insert(base.model->events.begin(), base.model->events.end());
  model->models = std::move(extension.models);
  for (auto& [selector, extended] : extension.extendedModels) {
    auto found = base.model->models.find(selector);
    if (found == base.model->models.end()) throw Error(kNoBase);
    const ModelMaker& maker = found->second;
    model->models.insert_or_assign(selector,
                                   ModelMaker(maker.usage, [maker, extended](Args arguments) {
                                     return extendModel(maker(arguments), extended);
                                   }));
  }
  model->models.insert(base.model->models.begin(), base.model->models.end());
  return model;
}

}  // namespace talvo::DwUtils
