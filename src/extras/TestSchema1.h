#pragma once

// A small test database, with which a host can try out how it handles databases. It holds events,
// which belong to partitions.

#include "database/LkDatabase.h"

namespace talvo::TestSchema1 {

inline constexpr const char* kPartitionEvents =
    "CREATE TABLE partitionEvents( localSequenceNumber INTEGER PRIMARY KEY AUTOINCREMENT, "
    "partitionId NOT NULL, eventId UNIQUE, eventClass NOT NULL, eventTimestamp NOT NULL, "
    "generatedLocally NOT NULL, userId, parentEventId, eventData, externalDataRef )";

/// Opens the database at the path, and creates it if it doesn't exist.
inline Ref<LkDatabase> startDatabaseWithSchema(std::string_view path) {
  LkDatabaseSchema schema;
  schema.addTable(kPartitionEvents).onConflict("replace");
  return make<LkDatabase>(path, schema);
}

}  // namespace talvo::TestSchema1
