/*
 * Tests how long a brigade keeps objects alive. The fixture hands objects to a brigade and holds
 * only weak references itself, so a reference that has become empty shows that the brigade has let
 * go. Generations are ended by hand or by letting simulated time pass.
 */
#include "util/LkBucketBrigade.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

struct Thing final : Object {
  std::string_view className() const noexcept override { return "Thing"; }
};

struct LkBucketBrigadeTest : sim::Simulated {
  // The brigade returns a reference to the temporary, which is converted to a weak one before the
  // temporary disappears.
  Weak<Thing> keepIn(LkBucketBrigade& brigade) { return brigade(make<Thing>()); }
  void endGenerations(int count) {
    while (count-- > 0) universe.endGeneration();
  }
};

TEST_F(LkBucketBrigadeTest, DropsTheOldestBucketWhenAFurtherOneIsStarted) {
  LkBucketBrigade brigade(3);
  Weak<Thing> first = keepIn(brigade);
  Weak<Thing> another = keepIn(brigade);
  // Ended generations alone release nothing, because a bucket is replaced only when something is
  // added.
  endGenerations(12);
  EXPECT_TRUE(first);
  std::vector<Weak<Thing>> later;
  // The first two objects share bucket 1. The three additions go to buckets 2, 0 and 1, so only
  // the third displaces them, after the last check in the loop.
  for (int i = 0; i < 3; i++) {
    EXPECT_TRUE(first && another) << i;
    later.push_back(keepIn(brigade));
    endGenerations(1);
  }
  EXPECT_FALSE(first || another);
  EXPECT_TRUE(later[0]);
}

TEST_F(LkBucketBrigadeTest, LetsGoAsTimePasses) {
  LkBucketBrigade brigade;
  Weak<Thing> first = keepIn(brigade);
  // With a single bucket, the next addition in a later generation replaces everything kept before.
  world.runFor(5);
  Weak<Thing> second = keepIn(brigade);
  EXPECT_FALSE(first);
  EXPECT_TRUE(second);
}

TEST_F(LkBucketBrigadeTest, IsPurgedAtOnceWithAllOthers) {
  LkBucketBrigade one, two;
  Weak<Thing> first = keepIn(one), second = keepIn(two);
  one.purge();
  EXPECT_FALSE(first);
  first = keepIn(one);
  LkBucketBrigade::purgeAllBrigades();
  EXPECT_FALSE(first || second);
}

TEST_F(LkBucketBrigadeTest, KeepsObjectsThatHaveBrigades) {
  struct Cache final : Object {
    std::string_view className() const noexcept override { return "Cache"; }
    LkBucketBrigade recent{2};
  };
  LkBucketBrigade brigade;
  Weak<Cache> cache = brigade(make<Cache>());
  Weak<Thing> thing = keepIn(cache.lock()->recent);
  auto own = make<Cache>();
  Weak<Cache> keepsItself = own->recent(own);
  // From here on, the object is kept alive only by the brigade inside it. Purging destroys that
  // brigade while its own `purge` is running, and shortens the list being walked.
  own = nullptr;
  LkBucketBrigade::purgeAllBrigades();
  EXPECT_FALSE(cache || thing || keepsItself);
}

TEST_F(LkBucketBrigadeTest, TakesObjectsOnly) {
  LkBucketBrigade brigade;
  // An absent value passes through without an Error, unlike the plain values below.
  EXPECT_EQ(brigade(Value()), Value());
  Table table;
  EXPECT_EQ(brigade(table), table);
  for (const Value& value : {Value("text"), Value(1), Value(false)})
    EXPECT_THROW(brigade(value), Error);
  EXPECT_THROW(LkBucketBrigade(0), Error);
}

}  // namespace
}  // namespace talvo
