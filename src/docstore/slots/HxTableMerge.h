#pragma once

// The format of a change to a document, and how two changes to one document are merged. (The
// overlay store has its own rules for that: overlay/EditRebase.h.)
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
// No argument is ever changed. Results may share tables with the arguments, so copy a result before
// you change it.

#include <optional>

#include "core/Table.h"

namespace talvo::HxTableMerge {

/// The most levels of tables that can be merged.
inline constexpr int kDeepest = 20;

/// Returns the base with the overlay applied. A missing base or overlay is treated as empty. Raises
/// an Error for an overlay that is nested too deep, or that would remove the whole table.
[[nodiscard]] Table applyOverlay(const std::optional<Table>& base,
                                 const std::optional<Table>& overlay);

/// Returns the overlay that turns `from` into `to`; empty if they are equal. Raises an Error if
/// both are nested too deep.
[[nodiscard]] Table createOverlay(const Table& from, const Table& to);

struct Merged {
  Table result;
  /// An overlay with the values of `theirs` that lost; std::nullopt if there was no conflict.
  std::optional<Table> conflict;
};

/// Merges two tables that both come from `base`. A change that only one side made is taken over.
/// Where both changed a field differently, `mine` wins. A list, and a table marked {_merge =
/// "atomic"}, is compared and taken as a whole.
[[nodiscard]] Merged threeWayMerge(const Table& base, const Table& mine, const Table& theirs);

}  // namespace talvo::HxTableMerge
