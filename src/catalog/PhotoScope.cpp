/*
 * Collects the pieces of an SQL query separately, so that a join added after a condition still
 * precedes it in the text. The arguments are one list in call order, which has to match the order
 * of the "?" marks.
 */
#include "catalog/PhotoScope.h"

#include "catalog/ZuCatCollectionFilters.h"

namespace talvo {

PhotoQuery::PhotoQuery(std::string_view columns, std::string_view table)
    : table_(table), select_("SELECT " + std::string(columns) + " FROM " + table_) {}

PhotoQuery& PhotoQuery::join(std::string_view sql) {
  joins_ += " INNER JOIN " + std::string(sql);
  return *this;
}

PhotoQuery& PhotoQuery::in(const PhotoScope& scope) {
  // Filter terms need coreInfo in the query, but joining it twice would make its column names
  // ambiguous.
  const bool seesCoreInfo = table_ == "coreInfo" || joins_.find("JOIN coreInfo") != joins_.npos;
  if (!scope.filter.empty() && !seesCoreInfo)
    join("coreInfo ON " + table_ + ".docId == coreInfo.docId");
  // With a join, a photo that two devices have put into the album would appear twice.
  if (!scope.albumId.empty())
    where(table_ + ".docId IN ( SELECT assetId FROM album_asset WHERE albumId == ? )",
          scope.albumId);
  for (const std::string& term : ZuCatCollectionFilters::whereClauseForFilter(scope.filter))
    where(term);
  return *this;
}

PhotoQuery& PhotoQuery::end(std::string_view sql) {
  end_ = " " + std::string(sql);
  return *this;
}

}  // namespace talvo
