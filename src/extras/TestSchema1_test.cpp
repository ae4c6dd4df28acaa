/*
 * Opens the schema in memory, and checks that events are numbered from 1 and that a repeated
 * eventId raises an Error.
 */
#include "extras/TestSchema1.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

struct TestSchema1Test : sim::Simulated {};

TEST_F(TestSchema1Test, NumbersEventsAndTakesEachOnce) {
  auto database = TestSchema1::startDatabaseWithSchema(":memory:");
  // Fills the four NOT NULL columns and eventId; the other columns stay null.
  auto add = [&](const char* event) {
    database->exec(
        "INSERT INTO partitionEvents( partitionId, eventId, eventClass, eventTimestamp, "
        "generatedLocally ) VALUES( 'p', ?, 'edit', 1, 1 )",
        event);
    return database->getLastInsertRowId();
  };
  EXPECT_EQ(add("a"), 1);
  EXPECT_EQ(add("b"), 2);
  EXPECT_THROW(add("a"), Error);
  database->close();
}

}  // namespace
}  // namespace talvo
