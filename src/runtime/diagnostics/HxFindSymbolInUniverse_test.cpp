#include "runtime/diagnostics/HxFindSymbolInUniverse.h"

#include "core/Table.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace HxFindSymbolInUniverse;
using testing::ElementsAre;
using testing::IsEmpty;

struct UniverseWalk : sim::Simulated {
  std::vector<std::string> walk(size_t stopsAfter = 1000) {
    std::vector<std::string> seen;
    iterateUniverse([&](const std::string& path, const std::string& label, const Value& value) {
      seen.push_back(path + label + " = " + value.toText());
      return seen.size() >= stopsAfter;
    });
    return seen;
  }
};

TEST_F(UniverseWalk, goesBreadthFirstFromTheRegisteredRoots) {
  Table shared{{"x", 1}};
  Table first{{"deep", Table{{"again", shared}}}, {10, "ten"}, {9, shared}};
  addRoot("b", [] { return 42; });
  addRoot("a", [first] { return Value(first); });
  const char* expected[] = {
      "_G/KV_key = a",
      "_G/KV_value_a = table",
      "_G/KV_key = b",
      "_G/KV_value_b = 42",
      "_G/KV_value_a/KV_key = 10",
      "_G/KV_value_a/KV_value_10 = ten",
      "_G/KV_value_a/KV_key = 9",
      "_G/KV_value_a/KV_value_9 = table",
      "_G/KV_value_a/KV_key = deep",
      "_G/KV_value_a/KV_value_deep = table",
      "_G/KV_value_a/KV_value_9/KV_key = x",
      "_G/KV_value_a/KV_value_9/KV_value_x = 1",
      "_G/KV_value_a/KV_value_deep/KV_key = again",
      "_G/KV_value_a/KV_value_deep/KV_value_again = table",
  };
  EXPECT_THAT(walk(), testing::ElementsAreArray(expected));
  EXPECT_THAT(walk(1), testing::SizeIs(4)) << "a walk ends after the table at hand";
  EXPECT_THAT(findContainers(shared),
              ElementsAre(Place{"_G/KV_value_a/", "KV_value_9"},
                          Place{"_G/KV_value_a/KV_value_deep/", "KV_value_again"}));
}

TEST_F(UniverseWalk, findsAnObjectWithinTwoLevelsOfAContainer) {
  Table object;
  Table child{{"x", object}};
  EXPECT_EQ(findObjectInContainer(object, Table{{"child", child}}),
            "table/KV_value_child/KV_value_x");
  EXPECT_EQ(findObjectInContainer(object, Table{{"a", object}, {"child", child}}),
            "table/KV_value_a, table/KV_value_child/KV_value_x");
  EXPECT_EQ(findObjectInContainer(object, Table{{"parent", Table{{"child", child}}}}), Value());
  EXPECT_EQ(findObjectInContainer(42, Table{{"a", 42}}), false);
}

}  // namespace
}  // namespace talvo
