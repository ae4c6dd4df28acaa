/*
 * Follows objects through limbo: claimed, added twice, left until deferred work runs, or created
 * in a scope that ends, fails or returns them. The handlers write down each object's name, and the
 * tests take that list after a step, so a name that is missing or handled twice shows up.
 */
#include "extras/HxLimbo.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace HxLimbo;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct Unclaimed final : Object {
  explicit Unclaimed(std::string name) : name(std::move(name)) {}
  std::string_view className() const noexcept override { return "Unclaimed"; }
  std::string toText() const override { return name; }
  std::string name;
};

class HxLimboTest : public sim::Simulated {
 protected:
  Ref<Unclaimed> add(std::string name) {
    auto object = make<Unclaimed>(std::move(name));
    addToLimbo(object, note());
    return object;
  }
  Handler note() {
    return [this](const Ref<Object>& object, bool hasEnded, const Traceback&) {
      handled.push_back(object->toText() + (hasEnded ? "" : " failed"));
      // The name is noted before this throws, so the list shows both this call and the ones after
      // it.
      if (object->toText() == "bad") throw Error("bad handler");
    };
  }
  std::vector<std::string> takeHandled() { return std::exchange(handled, {}); }

  std::vector<std::string> handled;
};

TEST_F(HxLimboTest, HandsOverWhatNobodyClaims) {
  addToLimbo(nullptr, note());
  add("bad");
  auto claimed = add("claimed");
  auto twice = add("twice");
  addToLimbo(twice, note());
  EXPECT_THAT(device.printed().back(),
              HasSubstr("Tried to add an object (twice) to limbo that was already added at stack"));
  // The second removal finds nothing and does nothing, as does removing null.
  for (int i = 0; i < 2; i++) removeFromLimbo(claimed.get());
  removeFromLimbo(nullptr);
  world.runUntilQuiet();
  EXPECT_THAT(takeHandled(), ElementsAre("bad", "twice"));

  add("again");
  EXPECT_TRUE(processLimboPoolIfRoot());
  EXPECT_THAT(takeHandled(), ElementsAre("again"));
  add("and again");
  processCurrentLimboPool(true);
  // The deferred work finds the pool already gone, so the object is handed over once.
  world.runUntilQuiet();
  EXPECT_THAT(takeHandled(), ElementsAre("and again"));
}

TEST_F(HxLimboTest, AScopeHasAPoolOfItsOwn) {
  // Nothing has been added outside, so the thread has no pool and nothing has to wait.
  withPoolDo([&] { EXPECT_TRUE(processLimboPoolIfRoot()); });
  add("outside");
  withPoolDo([&] {
    add("early");
    // Now "outside" is in the thread's pool, which has to wait while this scope's pool is the
    // innermost.
    EXPECT_FALSE(processLimboPoolIfRoot());
    EXPECT_THAT(takeHandled(), IsEmpty());
    processCurrentLimboPool(true);
    EXPECT_THAT(takeHandled(), ElementsAre("early"));
    // Goes to the empty pool that the processing above left to the scope, and is handed over when
    // the scope ends.
    add("inside");
  });
  EXPECT_THAT(takeHandled(), ElementsAre("inside"));
  EXPECT_THROW(withPoolDo([&] {
                 add("inside");
                 throw Error("scope");
               }),
               Error);
  EXPECT_THAT(takeHandled(), ElementsAre("inside failed"));
  EXPECT_TRUE(processLimboPoolIfRoot());
  EXPECT_THAT(takeHandled(), ElementsAre("outside"));
}

TEST_F(HxLimboTest, AScopesResultsMoveOut) {
  Values results = withPoolDo(
      [&](int number) {
        add("left behind");
        // The number is no object and is passed over. The two objects move to the thread's pool,
        // while "left behind" goes to its handler at the end of the scope.
        return Values{number, add("result"), add("claimed")};
      },
      {7});
  EXPECT_EQ(results[0], 7);
  EXPECT_THAT(takeHandled(), ElementsAre("left behind"));
  removeFromLimbo(results[2].object());
  world.runUntilQuiet();
  EXPECT_THAT(takeHandled(), ElementsAre("result"));
}

}  // namespace
}  // namespace talvo
