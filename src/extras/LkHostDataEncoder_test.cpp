#include "extras/LkHostDataEncoder.h"

#include "core/LkTableUtils.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using LkHostDataEncoder::encode;

struct LkHostDataEncoderTest : sim::Simulated {
  static HostData nested(int levels) {
    HostData data = "bottom";
    for (; levels > 0; levels--) data = HostArray{data};
    return data;
  }
};

TEST_F(LkHostDataEncoderTest, MakesTablesOfCollections) {
  const struct {
    HostData data;
    Value value;
  } cases[] = {
      {nullptr, {}},
      {false, false},
      {-2.5, -2.5},
      {std::string("text"), "text"},
      {HostArray(), Table()},
      {HostDictionary(), Table()},
      {HostArray{"Hello", 3.14, true, nullptr, "Foo"},
       Table{{1, "Hello"}, {2, 3.14}, {3, true}, {5, "Foo"}}},
      {HostDictionary{{"a", 42}, {"gone", nullptr}, {7, HostArray{1}}, {true, "yes"}},
       Table{{"a", 42}, {7, Table::list({1})}, {true, "yes"}}},
  };
  for (const auto& [data, value] : cases)
    EXPECT_TRUE(LkTableUtils::deepEquals(encode(data), value, 10, true));
}

TEST_F(LkHostDataEncoderTest, HasLimits) {
  EXPECT_TRUE(encode(nested(100)).isTable());
  EXPECT_EQ(errorOf([] { encode(nested(101)); }),
            "LkHostDataEncoder does not support encoding recursive tables, or nested tables deeper "
            "than 100 levels");
  EXPECT_THROW(encode(HostDictionary{{HostArray{1}, 1}}), Error);
}

}  // namespace
}  // namespace talvo
