#pragma once

// How deep documents may be nested. Messages between threads carry 100 levels, and some of these
// are needed around a document: by a page of changes, by a conflict, by the note of what was sent
// to the service. So both stores refuse a few levels earlier what nobody could read again.

#include "core/Table.h"

namespace talvo::Nesting {

/// A document's levels, itself the first. Its notes, which begin with "_" and may hold copies of
/// fields, have five more.
inline constexpr int kDeepest = 90;

/// How many levels of tables may lie in a document under the key.
int levelsUnder(const Value& key);
[[noreturn]] void refuse();
/// Refuses a document, or an overlay, that is nested too deep.
void check(const Table& document);

}  // namespace talvo::Nesting
