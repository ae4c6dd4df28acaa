#include "catalog/PhotoScope.h"

#include "transfers/HxZuContentTypes.h"

namespace talvo {

namespace {

std::string isOfType(std::string_view subtype) {
  auto [lowest, highest] = HxZuContentTypes::getContentTypeNumberRangeForSubType(subtype);
  return "coreInfo.contentType >= " + std::to_string(lowest) +
         " AND coreInfo.contentType <= " + std::to_string(highest);
}

/// Empty for a name that says nothing.
std::string termFor(std::string_view filter) {
  if (filter == "videos") return isOfType("video");
  if (filter == "photos") return isOfType("jpeg");
  if (filter == "favorites") return "coreInfo.favoritedCount > 0";
  return {};
}

}  // namespace

PhotoQuery::PhotoQuery(std::string_view columns, std::string_view table)
    : table_(table), select_("SELECT " + std::string(columns) + " FROM " + table_) {}

PhotoQuery& PhotoQuery::join(std::string_view sql) {
  joins_ += " INNER JOIN " + std::string(sql);
  return *this;
}

PhotoQuery& PhotoQuery::in(const PhotoScope& scope) {
  const bool seesCoreInfo = table_ == "coreInfo" || joins_.find("JOIN coreInfo") != joins_.npos;
  if (!scope.filter.empty() && !seesCoreInfo)
    join("coreInfo ON " + table_ + ".docId == coreInfo.docId");
  // No join: two devices may have put a photo into the album.
  if (!scope.albumId.empty())
    where(table_ + ".docId IN ( SELECT assetId FROM album_asset WHERE albumId == ? )",
          scope.albumId);
  for (const std::string& filter : scope.filter)
    if (std::string term = termFor(filter); !term.empty()) where(term);
  return *this;
}

PhotoQuery& PhotoQuery::end(std::string_view sql) {
  end_ = " " + std::string(sql);
  return *this;
}

}  // namespace talvo
