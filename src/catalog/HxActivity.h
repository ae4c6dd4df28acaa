#pragma once

// Folds what people did into items for a feed: all photos that one person added in a day are one
// item, and so are all who like one photo. Where two ways of folding want the same event, the
// larger group gets its place.
//
// An event is a record of `type` ("new asset", "new favorite", "new comment", "new asset in
// album"), `date`, `bookmark`, `users` (a list of records with an `id`), `photos` (a list of ids),
// and where they apply `yourPhotos`, `comment` and `album`. An item is the same, with an `id` that
// stays while the item does.

#include <functional>

#include "core/Table.h"

namespace talvo::HxActivity {

/// The day to which an event belongs, by its date.
using DayOf = std::function<std::string(const std::string& date)>;
/// By the device's clock.
std::string localDayOf(const std::string& date);

/// The events are a list, the latest first.
Table rollUpActivity(const Table& events, const DayOf& dayOf = &localDayOf);

}  // namespace talvo::HxActivity
