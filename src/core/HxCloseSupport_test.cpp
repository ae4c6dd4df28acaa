#include "core/HxCloseSupport.h"

#include <map>

#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using testing::ThrowsMessage;
using testing::UnorderedElementsAre;

/// Adds its name to a list when it is closed.
class Thing : public Closeable {
 public:
  Thing(std::string name, std::vector<std::string>& closed)
      : name_(std::move(name)), closed_(closed) {}
  std::string_view className() const noexcept override { return "Thing"; }
  std::string toText() const override { return name_; }
  using Closeable::closeWhenUnused;
  using Closeable::mustClose;
  std::function<void()> inClose;

 protected:
  void onClose() override {
    closed_.push_back(name_);
    if (inClose) inClose();
  }

 private:
  std::string name_;
  std::vector<std::string>& closed_;
};

struct HxCloseSupportTest : sim::Simulated {
  Ref<Thing> thing(std::string name) { return make<Thing>(std::move(name), closed); }
  std::vector<std::string> closed;
  Ref<Thing> w = thing("w"), x = thing("x"), y = thing("y"), z = thing("z");
  void TearDown() override {
    w = x = y = z = nullptr;
    Simulated::TearDown();
  }
};

TEST_F(HxCloseSupportTest, ClosesATargetFirstAndEachOnce) {
  w->addCloseTarget(x);
  w->close();
  EXPECT_THAT(closed, ElementsAre("x", "w"));
  w->close();
  x->close();
  EXPECT_THAT(closed, ElementsAre("x", "w"));
}

TEST_F(HxCloseSupportTest, ATargetRunsItsOwnCloseBeforeItsTargets) {
  w->addCloseTarget(x);
  x->addCloseTarget(y);
  y->addCloseTarget(z);
  w->close();
  EXPECT_THAT(closed, ElementsAre("x", "y", "z", "w"));
}

TEST_F(HxCloseSupportTest, TargetsOfEachOtherCloseOnce) {
  x->addCloseTarget(y);
  y->addCloseTarget(x);
  z->addAsCloseTargetOf(y.get());
  x->close();
  EXPECT_THAT(closed, UnorderedElementsAre("x", "y", "z"));
}

TEST_F(HxCloseSupportTest, ForgetsTargetsThatClosedWentOrWereRemoved) {
  for (auto& target : {w, y, z}) x->addCloseTarget(target);
  x->removeCloseTarget(w.get());
  x->removeCloseTarget(nullptr);
  y->close();
  z = nullptr;  // a target isn't kept alive, and needn't be closed
  x->close();
  EXPECT_THAT(closed, ElementsAre("y", "x"));
}

TEST_F(HxCloseSupportTest, ShowsWhatIsAboutToClose) {
  std::vector<const Closeable*> queued;
  HxCloseSupport::_debug_setEnqueueHook([&](auto* object) {
    queued.push_back(object);
    throw Error("a mistake in the hook");
  });
  for (auto& target : {y, z}) x->addCloseTarget(target);
  x->addCloseAction([] {});
  y->close();
  EXPECT_TRUE(queued.empty()) << "it closes at once";
  x->close();
  EXPECT_THAT(queued, UnorderedElementsAre(z.get(), nullptr));
  HxCloseSupport::_debug_setEnqueueHook(nullptr);
  w->addCloseAction([] {});
  w->close();
  EXPECT_EQ(queued.size(), 2);
}

TEST_F(HxCloseSupportTest, ClosingInsideACloseWaitsForItsTurn) {
  w->addCloseTarget(x);
  x->addCloseTarget(z);
  x->inClose = [this] {
    EXPECT_TRUE(HxCloseSupport::isProcessingCloseNetwork());
    y->close();
    EXPECT_EQ(closed.back(), "y");
    HxCloseSupport::runCloseQueue();
    EXPECT_EQ(closed.back(), "y") << "the queue is running already";
  };
  w->close();
  EXPECT_THAT(closed, ElementsAre("x", "y", "z", "w"));
  EXPECT_FALSE(HxCloseSupport::isProcessingCloseNetwork());
}

TEST_F(HxCloseSupportTest, AFailingCloseStopsNobodyElses) {
  std::vector<std::string> ran;
  x->addCloseAction([&] { ran.push_back("first"); });
  x->addCloseAction([] { throw Error("broken action"); });
  x->addCloseAction([&] { ran.push_back("third"); });
  x->addCloseTarget(y);
  y->inClose = [] { throw Error("broken close"); };
  x->close();
  EXPECT_THAT(ran, UnorderedElementsAre("first", "third"));
  EXPECT_THAT(closed, ElementsAre("y", "x"));
  EXPECT_THAT(device.printed(),
              AllOf(Contains(HasSubstr("broken action")), Contains(HasSubstr("broken close"))));
}

TEST_F(HxCloseSupportTest, ALongChainClosesWithoutEndingTheStack) {
  std::vector<Ref<Thing>> chain = {w};
  for (int i = 0; i < 50000; i++) {
    chain.push_back(thing(""));
    chain[chain.size() - 2]->addCloseTarget(chain.back());
  }
  w->close();
  EXPECT_EQ(closed.size(), chain.size());
}

TEST_F(HxCloseSupportTest, AnObjectMayCloseItselfWhenItGoes) {
  struct ClosingItself final : Closeable {
    ~ClosingItself() override { close(); }
    std::string_view className() const noexcept override { return "ClosingItself"; }
  };
  auto object = make<ClosingItself>();
  object->addCloseAction([&] { closed.push_back("itself"); });
  object = nullptr;
  EXPECT_THAT(closed, ElementsAre("itself"));
}

TEST_F(HxCloseSupportTest, ManyTargetsComeAndGoCheaply) {
  std::vector<Ref<Thing>> kept;
  for (int i = 0; i < 100000; i++) {  // takes minutes if each step looks at all the others
    x->addCloseTarget(thing("dropped"));
    kept.push_back(thing("kept"));
    x->addCloseTarget(kept.back());
  }
  for (size_t i = 1; i < kept.size(); i++) x->removeCloseTarget(kept[i].get());
  x->addCloseTarget(kept[1]);
  x->close();
  EXPECT_THAT(closed, ElementsAre("kept", "kept", "x"));
}

TEST_F(HxCloseSupportTest, ABouncedObjectIgnoresClosing) {
  x->addCloseTarget(y);
  y->addCloseTarget(z);
  y->bounceClosure();
  x->close();
  EXPECT_THAT(closed, ElementsAre("x"));
  EXPECT_FALSE(y->hasBeenOrWillBeClosed());

  w->bounceClosure();
  w->close();
  EXPECT_THAT(closed, ElementsAre("x"));
}

TEST_F(HxCloseSupportTest, KnowsWhatHasBeenOrWillBeClosed) {
  using HxCloseSupport::hasBeenOrWillBeClosed;
  EXPECT_TRUE(hasBeenOrWillBeClosed(nullptr));
  EXPECT_FALSE(hasBeenOrWillBeClosed(x.get()));
  HxCloseSupport::enqueueTargetForClose(x);
  EXPECT_TRUE(hasBeenOrWillBeClosed(x.get()));
  EXPECT_THAT(closed, IsEmpty());
  bool ran = false;
  HxCloseSupport::enqueueTargetForClose([&] { ran = true; });
  HxCloseSupport::enqueueTargetForClose(std::function<void()>());
  HxCloseSupport::enqueueTargetForClose(Ref<Closeable>());
  HxCloseSupport::runCloseQueue();
  EXPECT_THAT(closed, ElementsAre("x"));
  EXPECT_TRUE(ran);

  HxCloseSupport::enqueueTargetForClose(y);
  y->bounceClosure();
  EXPECT_FALSE(hasBeenOrWillBeClosed(y.get()));
}

TEST_F(HxCloseSupportTest, RefusesMisuseAndShowsWhere) {
  struct Case {
    const char* message;
    std::function<void()> misuse;
  };
  x->close();
  y->addCloseTarget(z);
  for (const Case& each : std::initializer_list<Case>{
           {"addCloseTarget: self is not a viable close source",
            [this] { z->addAsCloseTargetOf(nullptr); }},
           {"addCloseTarget: source for close has already been closed",
            [this] { x->addCloseTarget(y); }},
           {"addCloseAction: source for close has already been closed",
            [this] { x->addCloseAction([] {}); }},
           {"Can only add a close target once.", [this] { y->addCloseTarget(z); }},
       }) {
    device.printed().clear();
    EXPECT_THAT(each.misuse, ThrowsMessage<Error>(each.message));
    EXPECT_THAT(device.printed(), ElementsAre(HasSubstr("\nstack traceback:\n")));
  }
  EXPECT_THAT(device.printed(),
              ElementsAre(StartsWith("Can only add a close target once: y -> z\n")));

  y->addCloseTarget(z, true);
  y->addCloseTarget(nullptr);
  y->addCloseTarget(x);  // x has already closed, which is allowed
  y->close();
  EXPECT_THAT(closed, ElementsAre("x", "z", "y"));
}

TEST_F(HxCloseSupportTest, WhatMustCloseClosesAtTheNextIdleStepAfterItWasDropped) {
  x->mustClose();
  x = nullptr;
  EXPECT_THAT(closed, IsEmpty());
  universe.runUntilQuiet();
  EXPECT_THAT(closed, ElementsAre("x"));
  EXPECT_THAT(
      device.printed(),
      ElementsAre(AllOf(StartsWith("Closing target in thread main due to GC (mustClose): x\n"
                                   "Object was created at: stack traceback:\n"),
                        HasSubstr("HxCloseSupport_test.cpp"))));
  EXPECT_FALSE(HxCloseSupport::processGCQueue());

  y->mustClose();
  y->close();
  y = nullptr;
  z->closeWhenUnused();
  z = nullptr;
  universe.runUntilQuiet();
  EXPECT_THAT(closed, ElementsAre("x", "y", "z"));
  EXPECT_EQ(device.printed().size(), 1) << "what nobody else should close is nothing to tell of";
}

TEST_F(HxCloseSupportTest, AWeakReferenceRevivesWhatWasDropped) {
  x->mustClose();
  Weak<Thing> weak = x;
  x = nullptr;
  x = weak.lock();
  universe.runUntilQuiet();
  EXPECT_THAT(closed, IsEmpty());
  x = nullptr;
  EXPECT_TRUE(HxCloseSupport::processGCQueue());
  EXPECT_THAT(closed, ElementsAre("x"));
  EXPECT_FALSE(weak);
}

TEST_F(HxCloseSupportTest, WhatMustCloseClosesAtTheLatestWithItsThread) {
  Universe other(device.process(), "other");
  {
    Universe::Entered inOther(other);
    Ref<Thing> held = thing("held"), closing = thing("closed before");
    held->mustClose();
    HxCloseSupport::mustCloseAtThreadTermination(closing.get());
    closing->close();
    thing("dropped")->mustClose();
    EXPECT_THAT(closed, ElementsAre("closed before"));
    // Kept until after the terminate handlers have run, as a module's state is.
    struct State final : ModuleState {
      void releaseObjects() override { object = nullptr; }
      Ref<Thing> object;
    };
    other.state<State>().object = std::move(held);
    closing = nullptr;
  }
  EXPECT_THAT(other.end(), IsEmpty());
  EXPECT_THAT(closed, UnorderedElementsAre("closed before", "held", "dropped"));
  EXPECT_THAT(device.printed(), ElementsAre(HasSubstr("other due to GC (mustClose): dropped")));
}

TEST_F(HxCloseSupportTest, ACloserClosesWhenDroppedOrAtOnce) {
  {
    Closer dropped(x, "request"), closing(y), released(z), moved;
    moved = std::move(dropped);
    closing.close();
    EXPECT_THAT(closed, ElementsAre("y"));
    released.release();
  }
  EXPECT_THAT(closed, ElementsAre("y"));
  universe.runUntilQuiet();
  EXPECT_THAT(closed, ElementsAre("y", "x")) << "although others still hold it";
  EXPECT_THAT(device.printed(),
              ElementsAre(StartsWith("Closing target in thread main due to GC (request): x\n")));
}

TEST_F(HxCloseSupportTest, FetchCachedForgetsWhatHasClosed) {
  std::map<std::string, Ref<Thing>> cache = {{"x", x}, {"y", y}};
  EXPECT_EQ(HxCloseSupport::fetchCached(cache, "x"), x);
  EXPECT_EQ(HxCloseSupport::fetchCached(cache, "z"), nullptr);
  y->close();
  EXPECT_EQ(HxCloseSupport::fetchCached(cache, "y"), nullptr);
  EXPECT_EQ(cache.size(), 1u);
}

}  // namespace
}  // namespace talvo
