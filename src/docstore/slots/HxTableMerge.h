#pragma once

// How a change to a document is written down, and how two changes to one document are combined.
// (The overlay store alone has rules of its own for that: overlay/LocalOverlay.h.)
//
// An *overlay* is a table shaped like the one it changes:
//
//   {title = "Norway"}            sets a field (to false as well)
//   {size = {width = 4000}}       changes a field inside a table, and leaves the others
//   {size = {_delete = true}}     removes a field
//   {size = {_replace = true, width = 4000}}   sets a whole table
//
// The two markers count only inside nested tables. Lists are changed position by position.
//
// No argument is ever changed. Results may share tables with them: copy before changing one.

#include <optional>

#include "core/Table.h"

namespace talvo::HxTableMerge {

/// The base with the overlay applied; an absent base counts as an empty one. Raises an Error for an
/// overlay that is nested deeper than 20 levels, or that would remove the whole table.
[[nodiscard]] Table applyOverlay(const std::optional<Table>& base,
                                 const std::optional<Table>& overlay);

/// The overlay that turns one table into the other; empty when they are equal.
[[nodiscard]] Table createOverlay(const Table& from, const Table& to);

struct Merged {
  Table result;
  /// An overlay of the values in `theirs` that lost; absent when there was no conflict.
  std::optional<Table> conflict;
};

/// Combines two tables that both come from `base`. What only one side changed is taken from it;
/// where both changed a field differently, mine wins. A table marked {_merge = "atomic"}, and a
/// list, is compared and taken whole.
[[nodiscard]] Merged threeWayMerge(const Table& base, const Table& mine, const Table& theirs);

}  // namespace talvo::HxTableMerge
