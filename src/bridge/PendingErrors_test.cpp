/*
 * Runs the queues on a simulated device and checks them from outside: through the model's value,
 * its event, and what the process prints. The fixture registers the workers' modules, and the
 * tests then post, dismiss and print errors, letting simulated time pass before they look at the
 * result.
 */
#include "bridge/PendingErrors.h"

#include "core/ModuleRegistry.h"
#include "runtime/HxCapabilities.h"
#include "runtime/RuntimeModules.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct PendingErrorsTest : sim::Simulated {
  PendingErrorsTest() {
    RuntimeModules::addTo(device.process().modules());
    PendingErrors::addWorkersTo(device.process().modules());
  }
  /// The ids and messages of the errors in the queue, such as "1 a, 2 b".
  std::string shown(const Ref<HxModel>& model) {
    // Requests travel to the worker and back, so the list is only up to date after the world has
    // run.
    world.runFor(1);
    std::string text;
    for (const Value& error : model->valueB->valueNow().table()["errorQueue"].table().items())
      text += error.table()["id"].toText() + " " + error.table()["message"].toText() + ", ";
    return text;
  }
};

TEST_F(PendingErrorsTest, WaitUntilTheyAreDismissed) {
  Ref<HxModel> model = TalErrors::pendingErrorsModel();
  EXPECT_EQ(shown(model), "");
  for (const char* message : {"a", "b"}) TalErrors::postMessage(message);
  TalvoErrors::postMessage("elsewhere");
  // The outcome with data must post nothing; only "c" may join the queue, as error 3.
  for (const Outcome& outcome : {Outcome::data(1), Outcome::error("c")})
    LkPromises::resolvedPromiseP(outcome)
        ->observeP(TalErrors::postOnError({.message = outcome.message()}))
        ->runUntilDone();
  EXPECT_EQ(shown(model), "1 a, 2 b, 3 c, ");

  // Needs a name, as Args is given a pointer to it.
  const Value two = 2;
  // The second round dismisses an error that has gone already, and must change nothing.
  for (int times : {1, 2}) {
    model->events.at("removeError")(Args(&two, 1))->runUntilDone();
    EXPECT_EQ(shown(model), "1 a, 3 c, ") << times;
  }
  model->close();
  // Posted while no model is open. The next model must still show it, with id 4, although only two
  // errors were left.
  TalErrors::post({.title = "Title", .message = "e", .type = "toast"});
  model = TalErrors::pendingErrorsModel();
  EXPECT_EQ(shown(model), "1 a, 3 c, 4 e, ");
  model->close();
  model = TalvoErrors::pendingErrorsModel();
  EXPECT_EQ(shown(model), "1 elsewhere, ");
  model->close();
}

TEST_F(PendingErrorsTest, ArePrintedWhenNoScreenIsLeftToShowThem) {
  for (const char* message : {"a", "b"}) TalErrors::postMessage(message);
  // Error 1, "a", is left out; "b" was waiting already, and "c" comes later.
  TalErrors::printAfter(1);
  TalErrors::post({.title = "Title", .message = "c"});
  world.runFor(1);
  EXPECT_THAT(device.printed(), testing::ElementsAre("b", "Title: c"));
}

TEST_F(PendingErrorsTest, MayWaitOnAWorkerOfTheHosts) {
  ModuleRegistry& registry = device.process().modules();
  registry.add("HostsWorker", [](Module&) {
    (*ModuleRegistry::load("TalvoErrorsImp").function("installErrorsMessageHandlers"))();
  });
  registry.add("Host", [](Module& module) {
    module.functions.emplace("choose", Function([] { return Value("HostsWorker"); }));
  });
  // Has to come before the first use of TalvoErrors on this thread, which looks up the worker's
  // name and keeps the handle.
  HxCapabilities::addFilter("TalvoErrors.messageProcessor", "host", "Host.choose");
  TalvoErrors::postMessage("a");
  // A second handle with the same module name reaches the same worker, so its model shows the
  // error that went through the filter.
  auto worker = make<HxWorkerThread>("HostsWorker");
  Ref<HxModel> model = PendingErrors::model(*worker);
  EXPECT_EQ(shown(model), "1 a, ");
  model->close();
}

}  // namespace
}  // namespace talvo
