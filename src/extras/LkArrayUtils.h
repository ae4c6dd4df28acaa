#pragma once

// Changes of lists in place.

#include "core/Error.h"
#include "core/Table.h"

namespace talvo::LkArrayUtils {

/// Puts the values in the places from `start` on, counted from 1, and gives how many they are. An
/// absent one empties its place; all other places stay.
inline size_t overwriteAt(Table list, size_t start, Args values) {
  if (start == 0) throw Error("LkArrayUtils.overwriteAt: places are counted from 1");
  for (const Value& value : values) list.set(start++, value);
  return values.size();
}

}  // namespace talvo::LkArrayUtils
