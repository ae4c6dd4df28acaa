#include "extras/LkLeaksImp.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::IsEmpty;
using testing::StartsWith;

struct Leftover final : Closeable {
  std::string_view className() const noexcept override { return "Left over"; }
};

struct LkLeaksImpTest : sim::Simulated {};

TEST_F(LkLeaksImpTest, theRegistryReportsAGrowingNumberOfObjects) {
  std::vector<Ref<Leftover>> objects;
  auto add = [&](int count) {
    for (; count > 0; count--) {
      objects.push_back(make<Leftover>());
      LkLeaksImp::registerObject("leftover", objects.back().get());
    }
  };
  LkLeaksImp::registerObject("leftover", nullptr);
  for (int i = 0; i < 1000; i++) LkLeaksImp::registerObject("gone", make<Leftover>().get());
  add(149);
  EXPECT_THAT(device.printed(), IsEmpty());
  add(1);
  ASSERT_THAT(device.printed(), testing::SizeIs(2));
  EXPECT_EQ(device.printed()[0], "Leak report for thread: main");
  EXPECT_THAT(device.printed()[1],
              StartsWith("New count (leftover): 150 (max: LkLeaksImp_test.cpp:"));
  EXPECT_THAT(device.printed()[1], testing::EndsWith(" @ 150)"));
  add(14);
  EXPECT_THAT(device.printed(), testing::SizeIs(2));
  add(2);
  EXPECT_THAT(device.printed(), testing::SizeIs(4));
}

}  // namespace
}  // namespace talvo
