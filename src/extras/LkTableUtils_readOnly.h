#pragma once

// A table to look at, for who hands out its own and goes on changing it.
//
//   ReadOnlyTable settings() const { return LkTableUtils::makeReadOnly(settings_); }

#include "core/Table.h"

namespace talvo {

/// Shows what the original holds at any time. A table in there is the original's own.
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
  /// Whether both show the same table.
  bool operator==(const ReadOnlyTable& other) const noexcept { return Table::operator==(other); }
};

namespace LkTableUtils {

inline ReadOnlyTable makeReadOnly(const Table& table) noexcept { return ReadOnlyTable(table); }

}  // namespace LkTableUtils

}  // namespace talvo
