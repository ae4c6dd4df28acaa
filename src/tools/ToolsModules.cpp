#include "tools/ToolsModules.h"

#include "runtime/HxWorkerThread.h"
#include "tools/PromptModel.h"
#include "tools/ScriptMethods.h"
#include "tools/SelfTestModules.h"

namespace talvo {

namespace {

void addWorkerMethods(Module& module) {
  using Worker = Ref<HxWorkerThread>;
  method(module, "make", [](std::string_view initModule, Value argument) {
    return make<HxWorkerThread>(initModule, argument);
  });
  method(module, "requestP", [](Worker worker, std::string_view message, Args values) {
    return worker->requestP(message, Values(values));
  });
  method(module, "requestB", [](Worker worker, std::string_view message, Args values) {
    return worker->requestB(message, Values(values));
  });
}

void addPromiseMethods(Module& module) {
  method(module, "mapDataP", [](AnyPromise promise, Function map) {
    return promise->mapDataP_new([map](Args data) { return map(data); });
  });
}

void addNodeMethods(Module& module) {
  method(module, "valueNow", [](AnyBehavior node) { return node->valueNow(); });
  method(module, "onDataB",
         [](AnyBehavior node, Function callback) { return node->onDataB(callback); });
}

}  // namespace

void ToolsModules::addTo(ModuleRegistry& registry) {
  registry.add("HxWorkerThread", addWorkerMethods);
  registry.add("LkPromise", addPromiseMethods);
  registry.add("LkReactive", addNodeMethods);
  PromptModel::addTo(registry);
  SelfTestModules::addTo(registry);
}

}  // namespace talvo
