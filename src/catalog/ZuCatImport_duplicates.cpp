/*
 * Answers whether a photo is already known from two tables of the index store: "importSource" for
 * assets and "autoImportLog" for what automatic import has handled. Arguments are checked before a
 * query starts, so a bad one throws from the call itself. The searches for automatic imports ask
 * the log first and the assets only if the log has no match. The record functions write new
 * documents through the document store.
 */
#include "catalog/ZuCatImport_duplicates.h"

#include "core/Format.h"
#include "documents/Document.h"
#include "util/LkIdGenerator.h"

namespace talvo {

namespace {

void checkText(std::string_view text, const char* operation, const char* name) {
  if (text.empty())
    throw Error("ZuCatalogService:" + std::string(operation) + ": " + name +
                " must be non-empty string");
}

// Only the length is checked, not that the characters are hexadecimal digits.
void checkDigest(std::string_view sha256, const char* operation) {
  constexpr size_t kDigits = 64;
  if (sha256.size() != kDigits)
    throw Error("ZuCatalogService:" + std::string(operation) +
                ": sha256 must be a 64-byte hex string");
}

// The queries for a photo. "%s" is the table, "importSource" or "autoImportLog".

constexpr const char* kByDigest = R"(
    SELECT SOURCE.docId, lost.zuUploadStatus
    FROM %s AS SOURCE
    LEFT JOIN zuUploadStatusForView AS lost
      ON lost.docId == SOURCE.docId AND lost.zuUploadStatus == 'originalLost'
    WHERE SOURCE.sha256 == ?
    LIMIT 1)";
// A table's name can't be bound as a parameter in SQL, so it is formatted into the text. The
// searched value is bound to "?".
constexpr const char* kByUrl = "SELECT docId FROM %s WHERE localUrl == ? LIMIT 1";

// The query tests the status in the join and not in WHERE. A photo whose original isn't lost
// therefore still gives a row, with null as its second value.
Promise<Value, Value> findP(Catalog& catalog, const char* table, std::string sha256) {
  const Rows found = co_await catalog.indexStore().queryP(formatText(kByDigest, table), {sha256});
  // A row without an id counts as not found, so the first value is either an id or false.
  if (found.empty() || found[0].isNull(0)) co_return Outcome::data(false);
  co_return {found[0].value(0), found[0].value(1)};
}

Promise<Value> findByUrlP(Catalog& catalog, const char* table, std::string_view url) {
  return catalog.indexStore().queryP(formatText(kByUrl, table), {url})->mapDataP([](Rows found) {
    return found.empty() ? Value(false) : found[0].value(0);
  });
}

Promise<Value, Value> findAutoImportedP(Catalog& catalog, std::string sha256) {
  const auto [id, status] = co_await findP(catalog, "autoImportLog", sha256);
  // The log's answer is final: a digest in both tables gives the id of the log entry, not the
  // asset's.
  if (id.isText()) co_return {id, status};
  co_return findP(catalog, "importSource", sha256);
}

Promise<Value> findAutoImportedByUrlP(Catalog& catalog, std::string url) {
  const Value id = co_await findByUrlP(catalog, "autoImportLog", url);
  // A URL in both tables gives true, since the asset table is then not asked.
  if (id.isText()) co_return true;
  co_return findByUrlP(catalog, "importSource", url);
}

}  // namespace

// The id is new on each call, so recording a fact twice makes two documents. The searches stop at
// one row, so this doesn't change their answer. For "localUrl", the overlay is {"_localOnly":
// {"localUrl": fact}}.
Table ZuCatImport::autoImportEdit(const char* key, std::string_view fact) {
  return {{"docType", Document::kAutoImport},
          {"docId", LkIdGenerator::uuidInLowercaseHex()},
          {"overlay", Table{{"_localOnly", Table{{key, fact}}}}}};
}

Promise<Value, Value> ZuCatImport::hasPhotoBySha256P(Catalog& catalog, std::string_view sha256) {
  checkDigest(sha256, "hasPhotoBySha256P");
  return findP(catalog, "importSource", std::string(sha256));
}

Promise<Value> ZuCatImport::hasPhotoByLocalUrlP(Catalog& catalog, std::string_view localUrl) {
  checkText(localUrl, "hasPhotoByLocalUrlP", "localUrl");
  return findByUrlP(catalog, "importSource", localUrl);
}

Promise<Value, Value> ZuCatImport::hasAutoImportedPhotoWithSha256P(Catalog& catalog,
                                                                   std::string_view sha256) {
  checkDigest(sha256, "hasAutoImportedPhotoWithSha256P");
  // The coroutine gets its own copy, because it needs the digest again after the first query, when
  // the caller's text may be gone.
  return findAutoImportedP(catalog, std::string(sha256));
}

Promise<Value> ZuCatImport::hasAutoImportedPhotoAtUrlP(Catalog& catalog,
                                                       std::string_view localUrl) {
  checkText(localUrl, "hasAutoImportedPhotoAtUrlP", "localUrl");
  return findAutoImportedByUrlP(catalog, std::string(localUrl));
}

// Entries recorded by digest have no URL and are left out. UNION ALL keeps duplicates, so a URL in
// both tables is listed twice.
constexpr const char* kAutoImportedUrls = R"(
    SELECT localUrl FROM autoImportLog WHERE localUrl IS NOT NULL
    UNION ALL SELECT localUrl FROM importSource WHERE localUrl IS NOT NULL)";

Promise<Rows> ZuCatImport::autoImportedUrlsP(Catalog& catalog) {
  return catalog.indexStore().queryP(kAutoImportedUrls);
}

Running<void> ZuCatImport::recordAutoImportUrl(Catalog& catalog, std::string_view localUrl) {
  checkText(localUrl, "recordAutoImportUrl", "localUrl");
  return catalog.docStore().applyOverlayToDocumentP(autoImportEdit("localUrl", localUrl));
}

// This makes a separate document from that of recordAutoImportUrl, even for the same file.
Running<void> ZuCatImport::recordAutoImportSha256(Catalog& catalog, std::string_view sha256) {
  checkDigest(sha256, "recordAutoImportSha256");
  return catalog.docStore().applyOverlayToDocumentP(autoImportEdit("sha256", sha256));
}

}  // namespace talvo
