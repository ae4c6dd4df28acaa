#include "tools/selftest/HxLuaTestLoader.h"

#include "core/ModuleRegistry.h"
#include "reactive/HxIdle_promises.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "tools/coverage/DumpCoverage.h"
#include "tools/selftest/LkLuaTestCase.h"

namespace talvo::HxLuaTestLoader {

namespace {

/// Runs a function of the module, and appends its log to `log`. Before this resolves, the objects
/// that the function has left behind are closed.
AnyPromise callP(std::string module, std::string name, Function function,
                 std::shared_ptr<std::string> log, std::optional<Value> argument = {}) {
  const auto test = make<LkLuaTestCase>(module, name, function, argument);
  const Outcome outcome = co_await settled(
      LkPromises::promiseForResolverP(test, {.retained = true, .closeTarget = true}));
  *log += test->logged();
  co_await HxIdle::laterP();
  co_return outcome;
}

/// Runs a function such as setUp, if the module has it.
Promise<void> hookP(const Module& module, std::string_view name, const Folder& coverage = {}) {
  const Function* hook = module.function(name);
  if (!hook) return Outcome::data(true);
  return Promise<void>(callP(module.name, std::string(name), *hook, std::make_shared<std::string>(),
                             Value(coverage)));
}

Promise<std::string> runTestP(const Module* module, std::string name, Folder coverage) {
  const Function* test = name.starts_with("test") ? module->function(name) : nullptr;
  if (!test) co_return Outcome::error(module->name + " has no test " + name);
  const auto log = std::make_shared<std::string>();
  Outcome result = co_await settled(hookP(*module, "setUp"));
  if (result.isData()) result = co_await settled(callP(module->name, name, *test, log));
  const Outcome tearDown = co_await settled(hookP(*module, "tearDown", coverage));
  if (result.isData()) result = tearDown;
  co_return result.isData() ? Outcome::data(*log) : Outcome::error(result.message(), *log);
}

Table listTestsOf(const Module& module) {
  Table names;
  for (auto& [name, _] : module.functions)
    if (name.starts_with("test")) names.append(name);
  return names;
}

/// Handles the requests for a test module. The module is loaded by the first request, so that its
/// sender gets the error if that fails.
void loadTest(const std::string& name) {
  auto module = [name]() -> const Module& { return ModuleRegistry::load(name); };
  HxRequestDispatcher::onMessage(listTests, [module] { return listTestsOf(module()); });
  HxRequestDispatcher::onMessage(setUp, [module] { return hookP(module(), "setUpClass"); });
  HxRequestDispatcher::onMessage(runTest, [module](std::string test, Folder coverage) {
    return runTestP(&module(), test, coverage);
  });
  HxRequestDispatcher::onMessage(tearDown, [module](Folder coverage) {
    return hookP(module(), "tearDownClass", coverage)->mapDataP([coverage] {
      return coverage ? SetupCoverage::dumpCoverage(*coverage) : Outcome::data(true);
    });
  });
}

}  // namespace

void addTo(ModuleRegistry& registry) {
  registry.add(kWorker, [](Module& module) {
    module.functions.emplace("initMessageProcessor", Function(loadTest));
  });
}

}  // namespace talvo::HxLuaTestLoader
