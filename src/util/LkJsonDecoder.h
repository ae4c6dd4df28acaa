#pragma once

// Reads JSON from the service's responses. The text may begin with "while (1) {}", which prevents a
// web page from running it as a script.
//
// If the text isn't JSON, the functions raise an Error. Catch it if other text is possible, such as
// the body of an error response.

#include "core/Outcome.h"
#include "core/Table.h"

namespace talvo::LkJsonDecoder {

/// Converts a text or a data blob to a value. An empty text gives an empty table, and prints a
/// message to the console unless `quiet` is true. Any other value is returned unchanged, since it
/// must have been converted before.
Value decodeWebSafeJson(const Value& text, bool quiet = false);

/// Removes all JSON nulls from a table and the tables inside it, so that these fields are absent.
/// The other elements of a list keep their positions. Changes the table itself and returns it.
Table stripJsonNullFromTable(Table table);

/// Converts a text or a data blob to a value, as `decodeWebSafeJson` does, and removes JSON nulls
/// from the result.
Value decodeWebSafeJson_stripNull(const Value& text);
/// Converts a text or a data blob to a value and removes JSON nulls from it. Prints no message for
/// an empty text.
Value decodeWebSafeJson_stripNull_ignoreEmpty(const Value& text);

/// To be given to `mapP`: both convert the first value of a "data" outcome, and keep its other
/// values. Other outcomes are returned unchanged.
Outcome decodeWebSafeJson_stripNullP(const Outcome& outcome);
Outcome decodeWebSafeJson_stripNull_ignoreEmptyP(const Outcome& outcome);

}  // namespace talvo::LkJsonDecoder
