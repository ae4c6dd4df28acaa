#include "core/HxIdle.h"

#include "core/HxQueueing.h"
#include "core/Universe.h"

namespace talvo::HxIdle {

namespace {

using Work = std::function<void()>;

struct Batch {
  const char* notification;
  bool isUrgent;
  uint64_t number = 0;
  std::vector<Work> works = {};
};

class Deferred final : public ModuleState {
 public:
  explicit Deferred(Universe& universe) : universe_(universe) {
    universe.setIdleHandler([this] { runOne(); });
    universe.addMessageHandler(Message::Kind::notification, [this](const Message& message) {
      for (Batch* batch : {&later, &asap})
        if (message.name() == batch->notification) run(*batch);
    });
  }
  static Deferred& current() { return Universe::current().state<Deferred>(); }

  void releaseObjects() override {
    // Destroying these functions may defer more work.
    auto idle = std::exchange(idle_, HxQueueing::makeQueue<Work>());
    for (Batch* batch : {&later, &asap}) auto works = std::exchange(batch->works, {});
  }

  void onIdle(Work work) {
    if (!work) return;
    idle_.push(std::move(work));
    universe_.requestIdle();
  }

  void add(Batch& batch, Work work) {
    if (!work) return;
    batch.works.push_back(std::move(work));
    if (batch.works.size() > 1) return;
    universe_.mailbox()->post(
        Message(Message::Kind::notification, PlainValues::named(batch.notification)),
        batch.isUrgent);
  }

  Batch later{"HxIdle_doLater", false};
  Batch asap{"HxIdle_doASAP", true};

 private:
  void runOne() {
    std::optional<Work> work = idle_.pop();
    if (!idle_.isEmpty()) universe_.requestIdle();
    if (work) (*work)();
  }

  void run(Batch& batch) {
    batch.number++;
    for (Work& work : std::exchange(batch.works, {}))
      Universe::guarded("deferred work", std::exchange(work, nullptr));
  }

  Universe& universe_;
  HxQueueing::Queue<Work> idle_ = HxQueueing::makeQueue<Work>();
};

}  // namespace

void onIdleDo(Work work) { Deferred::current().onIdle(std::move(work)); }

void doLater(Work work) {
  Deferred& deferred = Deferred::current();
  deferred.add(deferred.later, std::move(work));
}

void doASAP(Work work) {
  Deferred& deferred = Deferred::current();
  deferred.add(deferred.asap, std::move(work));
}

uint64_t nextLaterBatch() { return Deferred::current().later.number; }

uint64_t nextASAPBatch() { return Deferred::current().asap.number; }

}  // namespace talvo::HxIdle
