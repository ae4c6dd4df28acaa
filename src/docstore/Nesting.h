#pragma once

// The limit for how deep documents may be nested. Some of the levels that a message between threads
// may have are needed around a document, for example by a page of changes or by a conflict. So both
// stores refuse a document a few levels earlier. Otherwise they would store documents that nobody
// could read again.

#include "core/NestingLimit.h"
#include "core/Table.h"

namespace talvo::Nesting {

/// The most levels of tables in a document, the document itself included. Keys that begin with "_"
/// may have five levels more, since they may hold copies of fields.
inline constexpr int kDeepest = kDeepestNesting - 10;

/// Returns how many levels of tables a document may have under this top-level key.
int levelsUnder(const Value& key);
/// Raises the Error for a document that is nested too deep.
[[noreturn]] void refuse();
/// Raises an Error for a document, or an overlay, that is nested too deep.
void check(const Table& document);

}  // namespace talvo::Nesting
