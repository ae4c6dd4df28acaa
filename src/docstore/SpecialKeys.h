#pragma once

// Keys that begin with "_" in documents and overlays. Both kinds of store have them.

#include "core/Table.h"

namespace talvo {

/// Returns whether a document's top-level key is a note, for example of this device. All other
/// top-level keys are fields. Deeper inside a document there are no notes: the `_id` in a
/// membership's `album` belongs to a field.
bool isNote(const Value& key);
/// Returns the document without its notes.
Table fieldsOf(const Table& document);

/// Returns whether the value is a table in which the mark is true. In an overlay, a table with the
/// mark "_delete" removes a field.
bool hasMark(const Value& value, const char* mark);

}  // namespace talvo
