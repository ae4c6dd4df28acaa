/*
 * Checks how long a WeakCache keeps what it was given, by ending generations by hand. Things that
 * nobody holds live on for a while, whereas closing one or losing its key makes the entry count as
 * missing at once.
 */
#include "core/WeakCache.h"

#include <cmath>

#include "core/HxCloseSupport.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct Thing final : Closeable {
  std::string_view className() const noexcept override { return "Thing"; }
};

struct WeakCacheTest : sim::Simulated {
  // The first call ends the generation in which an object was given, the second the one through
  // which it is still kept.
  void collect() {
    universe.endGeneration();
    universe.endGeneration();
  }
};

TEST_F(WeakCacheTest, GivesTheSameObjectAsLongAsSomebodyHoldsIt) {
  WeakCache<Ref<Thing>> cache;
  int made = 0;
  auto get = [&](std::string_view name) {
    return cache.get(name, [&] { return made++, make<Thing>(); });
  };
  Ref<Thing> held = get("a name that is longer than fourteen bytes");
  EXPECT_EQ(get("a name that is longer than fourteen bytes"), held);
  EXPECT_NE(get("another"), held);
  // The second request for the held name made nothing.
  EXPECT_EQ(made, 2);
  collect();
  EXPECT_EQ(cache.find("a name that is longer than fourteen bytes"), held);
  EXPECT_EQ(cache.find("another"), nullptr);
}

TEST_F(WeakCacheTest, WhatItGaveLivesForAnotherGeneration) {
  WeakCache<Ref<Thing>> cache;
  cache.put(1, make<Thing>());
  for (int i = 0; i < 5; i++) {
    // Each find renews the hold, so ending one generation at a time doesn't free the object.
    universe.endGeneration();
    EXPECT_TRUE(cache.find(1)) << "asked for in every generation, it stays";
  }
  collect();
  EXPECT_FALSE(cache.find(1));
}

TEST_F(WeakCacheTest, AClosedObjectCountsAsAbsent) {
  WeakCache<Ref<Thing>> cache;
  Ref<Thing> closed = cache.get("x", [] { return make<Thing>(); });
  closed->close();
  EXPECT_FALSE(cache.find("x"));
  Ref<Thing> next = cache.get("x", [] { return make<Thing>(); });
  EXPECT_NE(next, closed);
  cache.forget("x");
  EXPECT_FALSE(cache.find("x"));
}

TEST_F(WeakCacheTest, KeepsNoKeyAlive) {
  WeakCache<Ref<Thing>> cache;
  Ref<Thing> value = make<Thing>();
  Weak<Thing> weakKey;
  {
    Ref<Thing> key = make<Thing>();
    weakKey = key;
    cache.put(key, value);
    EXPECT_EQ(cache.find(key), value);
  }
  // The key goes without a generation ending, since the cache holds values for a while but not
  // keys.
  EXPECT_FALSE(weakKey);
  // A new object may get the address of the old key, but it is a different key.
  for (int i = 0; i < 100; i++) EXPECT_FALSE(cache.find(make<Thing>()));
}

TEST_F(WeakCacheTest, TidiesUpBehindObjectsThatWent) {
  WeakTable table;
  for (int i = 0; i < 10000; i++) {
    table.put(i, make<Thing>());
    if (i % 100 == 0) collect();
  }
  // About 100 things live between collections, so the tidying limit of twice the survivors stays
  // near 200.
  EXPECT_LT(table.count(), 1000u);
}

}  // namespace
}  // namespace talvo
