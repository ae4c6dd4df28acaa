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
#include <set>

#include "core/Table.h"

namespace talvo::HxActivity {

/// The day to which an event belongs, by its date.
using DayOf = std::function<std::string(const std::string& date)>;
/// By the device's clock.
std::string localDayOf(const std::string& date);

// Ways of folding. Each gives one item for all events of its type that share a day and a person, or
// a photo; with `fit`, the worth of the group, `usedIndices`, the places of its events as keys, and
// `rollupAlgorithm`, the way. Groups of which all places are used already are left out.

using Places = std::set<size_t>;
using Way = Table (*)(const Table& events, const Places& used, const DayOf& dayOf);

Table rollUpFavoritesByUserId(const Table& events, const Places& used = {},
                              const DayOf& dayOf = &localDayOf);
Table rollUpFavoritesByPhotoId(const Table& events, const Places& used = {},
                               const DayOf& dayOf = &localDayOf);
Table rollUpAlbumAssetsByUserId(const Table& events, const Places& used = {},
                                const DayOf& dayOf = &localDayOf);
Table rollUpNewAssetsByUserId(const Table& events, const Places& used = {},
                              const DayOf& dayOf = &localDayOf);

/// The worth of a group of n events is m * n + b, by the type. Raises an Error for another one.
struct Coefficients {
  int m;
  int b;
};
Coefficients activityCoefficients(std::string_view type);

/// The events are a list, the latest first.
Table rollUpActivity(const Table& events, const DayOf& dayOf = &localDayOf,
                     std::initializer_list<Way> ways = {
                         &rollUpFavoritesByUserId, &rollUpFavoritesByPhotoId,
                         &rollUpAlbumAssetsByUserId, &rollUpNewAssetsByUserId});

}  // namespace talvo::HxActivity
