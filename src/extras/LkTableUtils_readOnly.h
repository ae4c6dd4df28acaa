#pragma once

// A read-only view of a table. An object can return it to let others read its table, while it
// continues to change the table itself.
//
//   ReadOnlyTable settings() const { return LkTableUtils::makeReadOnly(settings_); }

#include "core/Table.h"

namespace talvo {

/// Always shows the current contents of the original table. Tables inside it aren't protected from
/// changes.
class ReadOnlyTable : private Table {
 public:
  explicit ReadOnlyTable(const Table& original) noexcept : Table(original) {}
  using Table::operator[];
  using Table::begin;
  using Table::count;
  using Table::empty;
  using Table::end;
  using Table::items;
  using Table::length;
  /// Returns whether both are views of the same table.
  bool operator==(const ReadOnlyTable& other) const noexcept { return Table::operator==(other); }
};

namespace LkTableUtils {

inline ReadOnlyTable makeReadOnly(const Table& table) noexcept { return ReadOnlyTable(table); }

}  // namespace LkTableUtils

}  // namespace talvo
