#pragma once

// The limit for how deep documents may be nested. Messages between threads carry 100 levels, and
// some of these are needed around a document, for example by a page of changes or by a conflict. So
// both stores refuse a document a few levels earlier. Otherwise they would store documents that
// nobody could read again.

#include "core/Table.h"

namespace talvo::Nesting {

/// The most levels of tables in a document, the document itself included. Keys that begin with "_"
/// may have five levels more, since they may hold copies of fields.
inline constexpr int kDeepest = 90;

/// Returns how many levels of tables a document may have under this top-level key.
int levelsUnder(const Value& key);
/// Raises the Error for a document that is nested too deep.
[[noreturn]] void refuse();
/// Raises an Error for a document, or an overlay, that is nested too deep.
void check(const Table& document);

}  // namespace talvo::Nesting
