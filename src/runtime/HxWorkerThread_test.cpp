#include "runtime/HxWorkerThread.h"

#include "core/ModuleRegistry.h"
#include "platform/sim/Simulated.h"
#include "runtime/HxRequestDispatcher.h"
#include "runtime/HxRequestTestHandler.h"

namespace talvo {
namespace {

using testing::ElementsAre;

class HxWorkerThreadTest : public sim::Simulated {
 protected:
  HxWorkerThreadTest() { HxRequestTestHandler::addTo(device.process().modules()); }

  std::string outcomeOf(const Promise& promise) {
    promise->runUntilDone();
    world.runUntil([&] { return promise->isResolved(); });
    return promise->isResolved() ? promise->outcome().toText() : "unresolved";
  }
};

TEST_F(HxWorkerThreadTest, AnswersRequests) {
  auto worker = make<HxWorkerThread>("HxRequestTestHandler");
  EXPECT_EQ(outcomeOf(worker->threadIsReadyP()), "data, true");
  EXPECT_EQ(outcomeOf(worker->requestP("echo", {1, {}, 3})), "data, 3, 1, nil, 3");
  EXPECT_EQ(outcomeOf(worker->requestP("sendError", {"Failure!"})), "error, Failure!");
  EXPECT_EQ(outcomeOf(worker->requestP("nonsense")),
            "error, No message handler defined for message: nonsense");
  worker->close();
  EXPECT_THROW(worker->requestP("echo"), Error);
}

TEST_F(HxWorkerThreadTest, AWorkerThatCannotStartAnswersOrphaned) {
  device.process().modules().add("Broken", [](Module&) { throw Error("no disk"); });
  for (auto name : {"Broken", "Unheard of"}) {
    auto worker = make<HxWorkerThread>(name);
    EXPECT_EQ(outcomeOf(worker->requestP("echo")), "error, Request was orphaned by worker thread");
    EXPECT_EQ(outcomeOf(worker->threadIsReadyP()), "error, Request was orphaned by worker thread");
  }
}

}  // namespace
}  // namespace talvo
