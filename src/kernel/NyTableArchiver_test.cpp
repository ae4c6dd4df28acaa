/*
 * Compares the exact text of plain values and nested tables, and checks that other values raise an
 * Error.
 */
#include "kernel/NyTableArchiver.h"

#include "core/Call.h"
#include "core/HxUnknown.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct NyTableArchiverTest : sim::Simulated {};

TEST_F(NyTableArchiverTest, WritesPlainValuesAndTables) {
  EXPECT_EQ(NyTableArchiver(7), "7\n");
  EXPECT_EQ(NyTableArchiver("a \"b\""), "\"a \\\"b\\\"\"\n");
  EXPECT_EQ(NyTableArchiver(false), "false\n");
  // Key 1 starts the list, so 42 is written without a key.
  EXPECT_EQ(NyTableArchiver(Table{{1, 42}, {"foo", Table::list({"foo"})}}),
            "{\n\t42,\n\tfoo = {\n\t\t\"foo\",\n\t},\n}\n");

  // The last value below holds this table twice, at positions 1 and 2.
  Table shared;
  for (const Value& value :
       {Value(), HxUnknown::value(), Value(Function([] {})), Value(Table::list({shared, shared}))})
    EXPECT_THROW(NyTableArchiver(value), Error) << value.toText();
}

}  // namespace
}  // namespace talvo
