#pragma once

// Groups events, which record what people did, into items for a feed. For example, all photos that
// one person has added on a day are one item, and so are all likes of one photo. If an event fits
// into several groups, it goes to the largest.
//
// An event is a record of `type` ("new asset", "new favorite", "new comment", "new asset in
// album"), `date`, `bookmark`, `users` (a list of records with an `id`), `photos` (a list of ids),
// and for some types `yourPhotos`, `comment` and `album`. An item has the same fields, and an `id`
// that stays the same as long as the item's content does.

#include <functional>
#include <set>

#include "core/Table.h"

namespace talvo::HxActivity {

/// A function that returns the day to which an event with this date belongs.
using DayOf = std::function<std::string(const std::string& date)>;
/// Returns the day of a date in the device's time zone, such as "2013-02-06". Returns an empty text
/// if the date can't be read.
std::string localDayOf(const std::string& date);

// Grouping functions. Each handles one type of event, and returns a list with one item for each
// group: the events that have the same day and the same person, or the same day and photo. (Photos
// that were added to albums also need the same album.) Until `rollUpActivity` has chosen between
// them, items have further fields: `fit`, the group's score; `usedIndices`, whose keys are the
// positions of the group's events in the list; and `rollupAlgorithm`, the name of the kind of
// group. Groups whose positions are all in `used` are left out.

using Positions = std::set<size_t>;
using GroupingFunction = Table (*)(const Table& events, const Positions& used, const DayOf& dayOf);

Table rollUpFavoritesByUserId(const Table& events, const Positions& used = {},
                              const DayOf& dayOf = &localDayOf);
Table rollUpFavoritesByPhotoId(const Table& events, const Positions& used = {},
                               const DayOf& dayOf = &localDayOf);
Table rollUpAlbumAssetsByUserId(const Table& events, const Positions& used = {},
                                const DayOf& dayOf = &localDayOf);
Table rollUpNewAssetsByUserId(const Table& events, const Positions& used = {},
                              const DayOf& dayOf = &localDayOf);

/// A group of n events has the score m * n + b.
struct Coefficients {
  int m;
  int b;
};
/// Returns the coefficients for a type of event. Raises an Error for an unknown type.
Coefficients activityCoefficients(std::string_view type);

/// Returns the items of the feed for a list of events. The list has to begin with the latest event;
/// then the items are in this order, too. An event that fits into several groups counts for the one
/// with the highest score.
Table rollUpActivity(const Table& events, const DayOf& dayOf = &localDayOf,
                     std::initializer_list<GroupingFunction> groupings = {
                         &rollUpFavoritesByUserId, &rollUpFavoritesByPhotoId,
                         &rollUpAlbumAssetsByUserId, &rollUpNewAssetsByUserId});

}  // namespace talvo::HxActivity
