/*
 * Checks that a factory recognizes only its own objects, that these read members through the
 * descriptor they share, and that `collected` runs once the last reference is gone.
 */
#include "extras/LkUserdataProxy.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using LkUserdataProxy::makeFactory;

struct LkUserdataProxyTest : sim::Simulated {};

TEST_F(LkUserdataProxyTest, AFactoryKnowsItsObjects) {
  const auto pens = makeFactory("Pen"), others = makeFactory("Pen");
  const auto pen = pens(Table{{"color", "red"}});
  EXPECT_NE(pens(), pens());
  // The first stranger comes from a factory with the same name: kinds are told apart by their
  // descriptor, not by their name.
  for (const Value& stranger : {Value(others()), Value(false), Value(Table())}) {
    EXPECT_FALSE(pens.test(stranger));
    EXPECT_THROW(pens.check(stranger), Error);
    EXPECT_THROW(pens.opt(stranger), Error);
  }
  EXPECT_FALSE(pens.opt({}));
  EXPECT_THROW(pens.check({}), Error);
  EXPECT_EQ(pens.opt(pen)->environment["color"], "red");
}

TEST_F(LkUserdataProxyTest, ObjectsOfOneKindShareMembersAndEnd) {
  const auto pens = makeFactory("Pen");
  auto pen = pens(Table{{"color", "red"}});
  EXPECT_TRUE(pen->member("width").isAbsent());
  pens.descriptor().members = Table{{"width", 3}};
  EXPECT_EQ(pen->member("width"), 3);
  int reads = 0;
  // Replaces the table of members for the existing pen, too. The function finds the color in the
  // pen's own environment.
  pens.descriptor().members = Function([&](Value object, std::string_view name) {
    reads++;
    return pens.check(object)->environment[name];
  });
  EXPECT_EQ(pen->member("color"), "red");
  EXPECT_EQ(reads, 1);

  std::string gone;
  pens.descriptor().collected = [&](const Table& environment) {
    gone += environment["color"].text();
  };
  // This second reference keeps the object alive when `pen` is cleared.
  Value last = pen;
  pen = nullptr;
  EXPECT_EQ(gone, "");
  last = {};
  EXPECT_EQ(gone, "red");
}

}  // namespace
}  // namespace talvo
