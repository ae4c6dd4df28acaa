#include "core/Outcome.h"

#include "core/Table.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct OutcomeTest : sim::Simulated {};

TEST_F(OutcomeTest, HasAStatusAndItsValues) {
  Outcome data = Outcome::data("title", Value(), 3);
  EXPECT_TRUE(data.isData());
  EXPECT_EQ(data.values().size(), 3u);
  EXPECT_EQ(data[2], Value(3));
  EXPECT_TRUE(data[3].isAbsent());
  EXPECT_EQ(data.toText(), "data, title, nil, 3");

  Outcome error = Outcome::error("There is no such album.", 404);
  EXPECT_TRUE(error.isError());
  EXPECT_EQ(error.message(), "There is no such album.");

  for (const Outcome& canceled : {Outcome::canceled(), Outcome("canceled", Value(3))}) {
    EXPECT_TRUE(canceled.isCanceled());
    EXPECT_FALSE(canceled.isData() || canceled.isError());
    EXPECT_EQ(canceled.status(), "");
    EXPECT_TRUE(canceled.values().empty());
  }
}

TEST_F(OutcomeTest, EqualsOneWithTheSameStatusAndValues) {
  Table table;
  const Outcome different[] = {Outcome::canceled(),    Outcome::data(),
                               Outcome::data(Value()), Outcome::data(1),
                               Outcome::error("1"),    Outcome::data(table),
                               Outcome::data(Table()), Outcome("partial", Value(1)),
                               Outcome::data(1, 2)};
  for (const Outcome& a : different)
    for (const Outcome& b : different) EXPECT_EQ(a == b, &a == &b) << a.toText() << b.toText();
  EXPECT_EQ(Outcome::data(table, 1), Outcome::data(table, 1));
  EXPECT_FALSE(Outcome::data(1).isSame(Outcome::data(1)));
}

}  // namespace
}  // namespace talvo
