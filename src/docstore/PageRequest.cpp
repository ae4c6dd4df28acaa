#include "docstore/PageRequest.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "core/FirstTime.h"
#include "database/LkDatabase.h"

namespace talvo {

namespace {

bool isListOfTexts(const Value& value) {
  return value.isTable() && value.table().length() > 0 &&
         std::ranges::all_of(value.table().items(), &Value::isText);
}

}  // namespace

PageRequest::PageRequest(std::string store, const Table& options)
    : store_(std::move(store)),
      from_(options["fromChangeCounter"]),
      limit_(options["limit"]),
      docs_(options["docs"]),
      idsOnly_(options["idsOnly"].isTrue()) {
  if (!from_.isTrue()) fail("fromChangeCounter argument missing");
  if (!from_.isNumber() || !std::isfinite(from_.number()) || from_.number() < 0)
    fail("fromChangeCounter illegal (" + from_.toText() + ")");
  checkLimit();
  if (!docs_.isAbsent() && !isListOfTexts(docs_))
    fail("docs must be a non-empty array of doc IDs or nil for all docs");
}

void PageRequest::fail(const std::string& fault) const {
  throw Error(store_ + ":changedDocs: " + fault);
}

void PageRequest::checkLimit() {
  double most = idsOnly_ ? 1000 : kMostDocuments;
  if (limit_.isAbsent()) limit_ = most;
  if (!limit_.isNumber()) fail("limit must be a number or nil for default");
  if (!(limit_.number() >= 1) || std::isinf(limit_.number()))
    fail("limit must be a positive number");
  if (limit_.number() > most)
    LkLogging::log(store_).warn("changedDocs: limit is too high (%d), reducing to %d", limit_,
                                most);
  limit_ = std::floor(std::min(limit_.number(), most));
}

std::string PageRequest::sqlFor(const Source& source) const {
  std::string sql = "SELECT docId, changeCounter";
  if (!idsOnly_) sql.append(", ").append(source.columns);
  sql.append(" FROM ").append(idsOnly_ ? "documents" : source.tables);
  sql += " WHERE changeCounter >= ?";
  if (!source.condition.empty()) sql.append(" AND ").append(source.condition);
  if (!docs_.isAbsent()) sql += " AND docId IN ( SELECT docId FROM TEMP_docIds )";
  return sql + " ORDER BY changeCounter LIMIT ?";
}

Table PageRequest::pageOf(
    LkDatabase& database, const Source& source,
    const std::function<Table(const HxSQLiteStatement& row)>& documentOf) const {
  Log& log = LkLogging::log(store_ + " :: changedDocs");
  Table page = database.withTransactionDo([&] {
    if (docs_.isTable()) {
      Args ids = docs_.table().items();
      if (ids.size() > 100 && isFirstTime(store_ + ": many ids"))
        log.warn("WARNING: doc inclusion list is awfully large %s", ids.size());
      database.exec("DELETE FROM TEMP_docIds");
      for (const Value& id : ids) database.exec("INSERT INTO TEMP_docIds VALUES( ? )", id);
    }
    const auto limit = static_cast<size_t>(limit_.number());
    const int64_t end = database.getChangeCounter();
    auto take = [&](HxSQLiteStatement& row) {
      Table found{{"continueFrom", end}};
      for (size_t count = 0; row.step(); count++) {
        assert(row.integer(1) < end);  // otherwise another document will get the same number
        if (count == limit) {
          found.set("continueFrom", row.integer(1));
          break;
        }
        try {
          found.append(idsOnly_ ? Value(row.text(0)) : Value(documentOf(row)));
        } catch (const Error& error) {
          log.error("Document %s is damaged: %s", row.text(0), error.message());
        }
      }
      return found;
    };
    Values arguments{from_};
    if (!source.condition.empty()) arguments.push(source.parameter);
    arguments.push(limit + 1);
    return database.encodeResults(sqlFor(source), take, arguments);
  });
  log.debug("changedDocs is returning %s", page);
  return page;
}

}  // namespace talvo
