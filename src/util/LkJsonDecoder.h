#pragma once

// Reads the JSON that the service answers with. It may begin with a line that keeps a web page from
// running it as a script: while (1) {}
//
// Text that isn't JSON raises an Error. Whoever may meet other text, such as the body of an error,
// catches it.

#include "core/Outcome.h"
#include "core/Table.h"

namespace talvo::LkJsonDecoder {

/// The value of a text or a data blob. An empty text gives an empty table, and a notice on the
/// console unless `quiet`. Any other value is taken as decoded already and given back.
Value decodeWebSafeJson(const Value& text, bool quiet = false);

/// Removes JSON's nulls from the table and all tables within, so that such fields read as absent.
/// The elements of a list keep their places. Changes the table itself, and gives it back.
Table stripJsonNullFromTable(Table table);

/// Decodes, and strips the nulls of a table.
Value decodeWebSafeJson_stripNull(const Value& text);
/// The same without a notice for an empty text.
Value decodeWebSafeJson_stripNull_ignoreEmpty(const Value& text);

/// For `mapP`: decode the first value of data, and leave its other values and any other outcome as
/// they are.
Outcome decodeWebSafeJson_stripNullP(const Outcome& outcome);
Outcome decodeWebSafeJson_stripNull_ignoreEmptyP(const Outcome& outcome);

}  // namespace talvo::LkJsonDecoder
