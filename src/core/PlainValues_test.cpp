#include "core/PlainValues.h"

#include <random>

#include "core/Call.h"
#include "core/HxUnknown.h"
#include "core/JsonNull.h"
#include "core/LkTableUtils.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct PlainValuesTest : sim::Simulated {};

TEST_F(PlainValuesTest, ArriveOnAnotherThreadAsCopies) {
  auto bytes = std::make_shared<const std::string>("picture");
  Table inner = Table::list({"a text of some length", {}, 3});
  Table sent{{"inner", inner}, {"null", JsonNull::value()}, {true, -0.5}, {1, HxUnknown::value()}};
  PlainValues message(
      Values{{}, false, sent, "text", make<DataBlob>(bytes), make<LkImage>(1, 2, bytes)});

  Universe other(device.process(), "other");
  {
    Universe::Entered entered(other);
    Values received = message.values();
    ASSERT_EQ(received.size(), 6u);
    EXPECT_TRUE(received[0].isAbsent());
    EXPECT_EQ(received[1], Value(false));
    EXPECT_EQ(received[3], Value("text"));
    EXPECT_EQ(received[4].as<DataBlob>()->bytes().view().data(), bytes->data())
        << "blobs share their bytes";
    EXPECT_EQ(received[5].toText(), "picture 1 × 2");
    EXPECT_EQ(received[5].as<LkImage>()->pixels().view().data(), bytes->data());
    Table table = received[2].table();
    EXPECT_EQ(table.count(), 4u);
    EXPECT_EQ(table[true], Value(-0.5));
    EXPECT_EQ(table["null"], JsonNull::value());
    EXPECT_EQ(table[1], HxUnknown::value());
    Table list = table["inner"].table();
    EXPECT_NE(list, inner);
    EXPECT_EQ(list[1], inner[1]);
    EXPECT_EQ(list[3], Value(3));
    EXPECT_EQ(list.count(), 2u);
  }
  EXPECT_THAT(other.end(), testing::IsEmpty());
}

TEST_F(PlainValuesTest, KeepRecordsWithAnyKeys) {
  std::mt19937 random(1);
  std::function<Value(int)> valueAt = [&](int depth) -> Value {
    if (depth == 3 || random() % 3 == 0) return random() % 5;
    Table table;
    for (const Value& key : {Value("id"), Value(true), Value("a key of some length"), Value(1)})
      if (random() % 4 > 0) table.set(key, valueAt(depth + 1));
    if (random() % 2 == 0) table.set("id", {});
    return table;
  };
  Table list;
  for (int i = 0; i < 2000; i++) list.append(valueAt(0));
  const Values received = PlainValues(Values{list, Table()}).values();
  EXPECT_TRUE(LkTableUtils::deepEquals(received[0], list));
  EXPECT_TRUE(received[1].table().empty());
}

TEST_F(PlainValuesTest, RefuseWhatCannotCross) {
  Table recursive;
  recursive.set("self", recursive);
  Table deep;
  for (int i = 0; i < 100; i++) deep = Table::list({deep});
  for (const Value& value : {Value(recursive), Value(deep), Value(Function([] {})),
                             Value(Table{{"x", Function([] {})}})})
    EXPECT_THROW(PlainValues(Values{value}), Error) << value.toText();
  EXPECT_NO_THROW(PlainValues(Values{deep[1]}));
  recursive.set("self", {});
}

}  // namespace
}  // namespace talvo
