#pragma once

// The text form of tables, with one entry per line. Preferences and the documents of the slot
// store are stored in it, and logs print tables this way.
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
// Equal tables give the same bytes, so a document can be identified by the hash of its text. Stored
// files and hashes depend on this form, so it must never change. Reading a text only builds a
// table; no code in it is ever run.

#include "core/Outcome.h"
#include "core/Table.h"

namespace talvo::LkTableArchiving {

/// How deep tables may be nested. Writing and reading fail for deeper ones.
inline constexpr int kDeepest = 200;

/// Returns the table as text. Numbers keep 14 digits. Prints a stack trace to the console and
/// raises the Error "table not simple" if the table holds a function or an object, holds the same
/// table twice, or is nested too deep.
std::string simpleTableToChunkString(const Table& table);

/// Returns any value as text for logs. A table that can be archived is shown with its contents; all
/// other values are shown as by Value::toText.
std::string textOf(const Value& value);

/// Reads a table from text. Returns an "error" outcome that names the line if the text is
/// malformed.
Outcome simpleTableFromChunkString(std::string_view text);

// For texts that people write, such as the configuration. These may also contain comments, from
// "--" to the end of the line, and the comma after a table's last entry may be missing.

/// Reads the table, boolean, number or text at the beginning of `text`, and removes it from `text`.
/// Raises an Error if the value is malformed; `text` then begins where the fault is.
Value readHandwritten(std::string_view& text);
/// Removes blanks, line ends and comments from the beginning of `text`.
void skipComments(std::string_view& text) noexcept;

/// Returns whether a text can be written as a key without brackets and quotes.
bool isStringValidIdentifier(std::string_view text) noexcept;

}  // namespace talvo::LkTableArchiving
