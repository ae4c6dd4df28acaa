#pragma once

// Filters, which narrow a view or the grid to some photos: "videos", "photos" or "favorites". Where
// several are named, a photo has to match all.

#include <string>
#include <string_view>
#include <vector>

namespace talvo::ZuCatCollectionFilters {

struct Filter {
  std::string_view name;
  /// Gives its conditions on the table coreInfo.
  std::vector<std::string> (*getWhereClauseExpr)();
};
extern const Filter filterByVideos;
extern const Filter filterByPhotos;
extern const Filter filterByFavorites;

/// The conditions of all filters that are named. Other names say nothing.
std::vector<std::string> whereClauseForFilter(const std::vector<std::string>& filter);
/// The same behind other conditions.
void addWhereClauseForFilter(const std::vector<std::string>& filter,
                             std::vector<std::string>& conditions);

}  // namespace talvo::ZuCatCollectionFilters
