#include "reactive/LkRPackedValues.h"

#include <algorithm>

#include "core/Table.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using LkRPackedValues::error;
struct PackedValues : sim::Simulated {};

TEST_F(PackedValues, unpackToWhatWasPacked) {
  const Table table;
  const std::vector<std::vector<Value>> cases = {
      {},         {Value()},      {false},        {table},
      {"x", "y"}, {Value(), "x"}, {"x", Value()}, {1, 2, 3, table}};
  for (const auto& values : cases) {
    Packed packed(Args(values.data(), values.size()));
    EXPECT_TRUE(std::ranges::equal(packed.values(), values)) << packed.toText();
    EXPECT_FALSE(packed.isError());
    EXPECT_EQ(Packed(packed.values()), packed);
  }
}

TEST_F(PackedValues, equalByCountAndContentOrByMessage) {
  auto cases = [] {
    return std::vector<Packed>{error(),
                               error("Error Message"),
                               error("Other Message"),
                               {},
                               Value(),
                               false,
                               "x",
                               "y",
                               {"x", "y"},
                               {"x", Value()},
                               "a text that is too long to lie in a value",
                               1};
  };
  const auto some = cases(), others = cases();
  for (size_t i = 0; i < some.size(); i++)
    for (size_t j = 0; j < others.size(); j++)
      EXPECT_EQ(some[i] == others[j], i == j) << some[i].toText() << " and " << others[j].toText();
}

TEST_F(PackedValues, errorsAreValuesOfTheirOwnKind) {
  const Packed packed = error("Message Text");
  const Value seen = packed.first();
  EXPECT_TRUE(LkRPackedValues::isError(seen));
  EXPECT_FALSE(LkRPackedValues::isError("Message Text"));
  EXPECT_TRUE(Packed(seen).isError());
  EXPECT_EQ(Packed(seen).message(), "Message Text");
  EXPECT_EQ(error(seen), packed);
  EXPECT_EQ(error().message(), "< Unknown Error >");
  EXPECT_EQ(error(false).message(), "false");
  EXPECT_EQ(error(404).message(), "404");
  EXPECT_THAT([&] { LkRPackedValues::throwOnError(packed); },
              testing::ThrowsMessage<Error>("Message Text"));
  EXPECT_NO_THROW(LkRPackedValues::throwOnError({}));
}

TEST_F(PackedValues, showInMessages) {
  EXPECT_EQ(Packed("x").toText(), "x");
  EXPECT_EQ(Packed().toText(), "LkRPackedValues.tuple( )");
  EXPECT_EQ(Packed({1, Value()}).toText(), "LkRPackedValues.tuple( 1, nil)");
  EXPECT_EQ(error("oops").toText(), "LkRPackedValues.error( oops)");
}

}  // namespace
}  // namespace talvo
