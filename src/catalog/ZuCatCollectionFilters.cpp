/*
 * Translates filter names into SQL conditions on coreInfo: each known filter has a function that
 * builds its conditions, and the lookup gathers those of the recognized names into one list.
 */
#include "catalog/ZuCatCollectionFilters.h"

#include "transfers/HxZuContentTypes.h"

namespace talvo {

namespace {

using ZuCatCollectionFilters::Filter;

std::vector<std::string> isOfType(std::string_view subtype) {
  // Both ends of the range belong to the type, hence the inclusive comparisons below.
  auto [lowest, highest] = HxZuContentTypes::getContentTypeNumberRangeForSubType(subtype);
  return {"coreInfo.contentType >= " + std::to_string(lowest),
          "coreInfo.contentType <= " + std::to_string(highest)};
}

}  // namespace

constexpr Filter ZuCatCollectionFilters::filterByVideos{"videos", [] { return isOfType("video"); }};
constexpr Filter ZuCatCollectionFilters::filterByPhotos{"photos", [] { return isOfType("jpeg"); }};
constexpr Filter ZuCatCollectionFilters::filterByFavorites{
    "favorites", [] { return std::vector<std::string>{"coreInfo.favoritedCount > 0"}; }};

std::vector<std::string> ZuCatCollectionFilters::whereClauseForFilter(
    const std::vector<std::string>& filter) {
  std::vector<std::string> conditions;
  addWhereClauseForFilter(filter, conditions);
  return conditions;
}

void ZuCatCollectionFilters::addWhereClauseForFilter(const std::vector<std::string>& filter,
                                                     std::vector<std::string>& conditions) {
  // Conditions come out in the order of the given names, after whatever the list already holds. A
  // name that is given twice adds its conditions twice.
  for (const std::string& name : filter)
    for (const Filter* known : {&filterByVideos, &filterByPhotos, &filterByFavorites})
      if (known->name == name)
        for (std::string& condition : known->getWhereClauseExpr())
          conditions.push_back(std::move(condition));
}

}  // namespace talvo
