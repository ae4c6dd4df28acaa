#pragma once

// The content of a document as one text: equal for two that differ only in what the store, the
// device or the service adds.

#include <string>

#include "core/Table.h"

namespace talvo::HxZuSyncUtils {

/// 40 hexadecimal digits.
std::string hashDocValue(const Table& document);

}  // namespace talvo::HxZuSyncUtils
