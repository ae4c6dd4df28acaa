#pragma once

#include "core/Table.h"

namespace talvo::TalActivityModelStrings {

/// An item of a feed (catalog/HxActivity.h) as a sentence in HTML, whatever people are called:
/// "<strong>Ann</strong> added 12 photos." Absent for a type of which nothing is told.
Value makeActivityString(const Table& item);

}  // namespace talvo::TalActivityModelStrings
