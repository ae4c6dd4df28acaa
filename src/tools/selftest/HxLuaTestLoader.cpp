#include "tools/selftest/HxLuaTestLoader.h"

#include "core/ModuleRegistry.h"
#include "reactive/HxIdle_promises.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "tools/coverage/DumpCoverage.h"
#include "tools/selftest/LkLuaTestCase.h"

namespace talvo::HxLuaTestLoader {

namespace {

/// Runs a function of the module, and adds what it logs to the log. What it leaves behind has
/// closed when this resolves.
AnyPromise callP(const Module& module, std::string_view name, const Function& function,
                 const std::shared_ptr<std::string>& log, std::optional<Value> argument = {}) {
  auto test = make<LkLuaTestCase>(module.name, name, function, std::move(argument));
  return LkPromises::promiseForResolverP(test, {.retained = true, .closeTarget = true})
      ->mapP([test, log](const Outcome& outcome) {
        *log += test->logged();
        return HxIdle::laterP()->mapDataP([outcome] { return outcome; });
      });
}

/// The same for one of the functions around the tests, which a module may have.
Promise<void> hookP(const Module& module, std::string_view name, const Folder& coverage = {}) {
  const Function* hook = module.function(name);
  if (!hook) return Outcome::data(true);
  return Promise<void>(
      callP(module, name, *hook, std::make_shared<std::string>(), Value(coverage)));
}

Promise<std::string> runTestP(const Module& module, std::string_view name, const Folder& coverage) {
  const Function* test = name.starts_with("test") ? module.function(name) : nullptr;
  if (!test) throw Error(module.name + " has no test " + std::string(name));
  auto log = std::make_shared<std::string>();
  AnyPromise tested =
      hookP(module, "setUp")->mapDataP([&module, name = std::string(name), test = *test, log] {
        return callP(module, name, test, log);
      });
  return Promise<std::string>(tested->mapP([&module, coverage, log](const Outcome& result) {
    return hookP(module, "tearDown", coverage)->mapP([result, log](const Outcome& tearDown) {
      const Outcome& first = result.isData() ? tearDown : result;
      return first.isData() ? Outcome::data(*log) : Outcome::error(first.message(), *log);
    });
  }));
}

Table listTestsOf(const Module& module) {
  Table names;
  for (auto& [name, _] : module.functions)
    if (name.starts_with("test")) names.append(name);
  return names;
}

/// The module loads with the first request, so that whoever asks hears why it can't.
void loadTest(const std::string& name) {
  auto module = [name]() -> const Module& { return ModuleRegistry::load(name); };
  HxRequestDispatcher::onMessage(listTests, [module] { return listTestsOf(module()); });
  HxRequestDispatcher::onMessage(setUp, [module] { return hookP(module(), "setUpClass"); });
  HxRequestDispatcher::onMessage(runTest, [module](std::string_view test, Folder coverage) {
    return runTestP(module(), test, coverage);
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
