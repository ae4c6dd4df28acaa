#pragma once

// Filters for the photos in a view or in the grid: "videos", "photos" or "favorites". If several
// filters are named, a photo has to match all of them.

#include <string>
#include <string_view>
#include <vector>

namespace talvo::ZuCatCollectionFilters {

struct Filter {
  std::string_view name;
  /// Returns the filter's SQL conditions on the table coreInfo.
  std::vector<std::string> (*getWhereClauseExpr)();
};
extern const Filter filterByVideos;
extern const Filter filterByPhotos;
extern const Filter filterByFavorites;

/// Returns the SQL conditions of all filters that are named. Unknown names are ignored.
std::vector<std::string> whereClauseForFilter(const std::vector<std::string>& filter);
/// Adds the SQL conditions of all filters that are named to `conditions`.
void addWhereClauseForFilter(const std::vector<std::string>& filter,
                             std::vector<std::string>& conditions);

}  // namespace talvo::ZuCatCollectionFilters
