#pragma once

// A selection of a catalog's photos, and the SQL query that finds them in its index:
//
//   PhotoQuery query("coreInfo.docId", "coreInfo");
//   query.where("coreInfo.importedBy == ?", userId).in(scope).end("ORDER BY captureDate");

#include <string>
#include <vector>

#include "indexstore/HxIndexStore.h"

namespace talvo {

struct PhotoScope {
  /// The album's id; empty for the whole catalog. "favorites" means all photos that somebody likes,
  /// and "favorites" followed by a user's id those that this user likes.
  std::string albumId = {};
  /// Names of filters (ZuCatCollectionFilters.h).
  std::vector<std::string> filter = {};
};

class PhotoQuery {
 public:
  /// `table` is a table of the index that has the photo's id in the column `docId`.
  PhotoQuery(std::string_view columns, std::string_view table);

  /// Adds the value of a "?" in `columns`. Has to be called before `where`.
  PhotoQuery& argument(const Value& value) {
    arguments_.push(value);
    return *this;
  }
  PhotoQuery& join(std::string_view sql);
  template <class... T>
  PhotoQuery& where(std::string_view term, const T&... arguments) {
    terms_ += (terms_.empty() ? " WHERE " : " AND ") + std::string(term);
    (arguments_.push(Value(arguments)), ...);
    return *this;
  }
  PhotoQuery& in(const PhotoScope& scope);
  /// Sets the end of the query: GROUP BY, ORDER BY, LIMIT.
  PhotoQuery& end(std::string_view sql);

  std::string sql() const { return select_ + joins_ + terms_ + end_; }
  const Values& arguments() const noexcept { return arguments_; }

  Behavior<Rows> askB(HxIndexStore& index, const LiveOptions& options = {}) const {
    return index.queryB(sql(), arguments_, options);
  }
  Promise<Rows> askP(HxIndexStore& index) const { return index.queryP(sql(), arguments_); }

 private:
  std::string table_;
  std::string select_;
  std::string joins_;
  std::string terms_;
  std::string end_;
  Values arguments_;
};

}  // namespace talvo
