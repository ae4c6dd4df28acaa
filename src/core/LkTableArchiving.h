#pragma once

// Archived tables: text that holds a table, one entry a line. Preferences, documents and table
// values in databases are stored in it, and logs show tables so.
//
//   {
//   	"positions 1, 2, ... have no key",
//   	[true] = 42,
//   	caption = "Norway",
//   	size = {
//   		width = 4000,
//   	},
//   }
//
// Equal tables give the same bytes, so a document's hash is that of its text. Stored files and
// hashes rely on this form: it never changes. Reading only ever builds a table.

#include "core/Outcome.h"
#include "core/Table.h"

namespace talvo::LkTableArchiving {

/// Tables may be nested so deep; both writing and reading refuse more.
inline constexpr int kDeepest = 200;

/// Raises the Error "table not simple" for a table that holds a function, an object, or one table
/// twice. Numbers keep 14 digits.
std::string simpleTableToChunkString(const Table& table);

/// The same for logs: any other value, and a table that can't be archived, has its plain text.
std::string textOf(const Value& value);

/// The table, or an error that says what is wrong on which line.
Outcome simpleTableFromChunkString(std::string_view text);

// The same values in texts that people write, such as the configuration: there "--" begins a
// comment up to the end of its line, and the last comma in a table may be missing.

/// Takes off the value that `text` begins with: a table, a boolean, a number or a text. Raises an
/// Error, and leaves the text from where it went wrong.
Value readHandwritten(std::string_view& text);
/// Takes off blanks, line ends and comments.
void skipComments(std::string_view& text) noexcept;

/// Whether a text can stand as a key without brackets and quotes.
bool isStringValidIdentifier(std::string_view text) noexcept;

}  // namespace talvo::LkTableArchiving
