#pragma once

#include "core/Table.h"

namespace talvo::TalActivityModelStrings {

/// Returns the sentence for an item of the feed (catalog/HxActivity.h) in HTML, such as
/// "<strong>Ann</strong> added 12 photos." Names are escaped. Absent if the item's type isn't
/// shown.
Value makeActivityString(const Table& item);

}  // namespace talvo::TalActivityModelStrings
