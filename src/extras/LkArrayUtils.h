#pragma once

// Functions that change a list in place.

#include "core/Error.h"
#include "core/Table.h"

namespace talvo::LkArrayUtils {

/// Replaces the elements from position `start` on with these values. Positions are counted from 1;
/// 0 raises an Error. An absent value leaves its position empty. Returns the number of values.
inline size_t overwriteAt(Table list, size_t start, Args values) {
  if (start == 0) throw Error("LkArrayUtils.overwriteAt: places are counted from 1");
  for (const Value& value : values) list.set(start++, value);
  return values.size();
}

}  // namespace talvo::LkArrayUtils
