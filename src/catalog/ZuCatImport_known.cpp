/*
 * Looks up digests and URLs in the index store, and writes entries about what automatic import has
 * handled. The steps are callbacks chained on promises, so a callback captures what it needs
 * later. Each helper query reads one table. The searches for automatic imports chain two of them,
 * and the second runs only if the first found no id.
 */
#include "catalog/ZuCatImport_known.h"

#include "util/LkIdGenerator.h"

namespace talvo {

namespace {

constexpr const char* kAutoImport = "autoImport";

// The operation is the name of the public function, so that the message tells which call had the
// empty text.
void checkText(std::string_view text, const char* operation, const char* name) {
  if (text.empty())
    throw Error("ZuCatalogService:" + std::string(operation) + ": " + name +
                " must be non-empty string");
}

// A SHA-256 has 32 bytes, which makes 64 hexadecimal digits. The 32 raw bytes themselves would be
// refused.
void checkDigest(std::string_view sha256, const char* operation) {
  constexpr size_t kDigits = 64;
  if (sha256.size() != kDigits)
    throw Error("ZuCatalogService:" + std::string(operation) +
                ": sha256 must be a 64-byte hex string");
}

Promise<Value, Value> findP(Catalog& catalog, const char* table, std::string_view sha256) {
  // The left join adds a status only for a lost original. Moving that condition to WHERE would
  // hide the photos whose original is still there.
  const std::string sql =
      "SELECT SOURCE.docId, zuUploadStatusForView.zuUploadStatus FROM " + std::string(table) +
      " AS SOURCE LEFT JOIN zuUploadStatusForView ON zuUploadStatusForView.docId == SOURCE.docId "
      "AND zuUploadStatusForView.zuUploadStatus == 'originalLost' WHERE SOURCE.sha256 == ? LIMIT 1";
  // The callback returns one value if nothing was found and two otherwise, so the result is
  // converted through AnyPromise to the type with two values.
  return Promise<Value, Value>(
      AnyPromise(catalog.indexStore().queryP(sql, {sha256})->mapDataP([](Rows found) {
        if (found.empty() || found[0].isNull(0)) return Outcome::data(false);
        return Outcome::data(found[0].value(0), found[0].value(1));
      })));
}

// Resolves with false instead of an absent value if no row matches. Callers tell the cases apart
// by whether the result is a text.
Promise<Value> findByUrlP(Catalog& catalog, const char* table, std::string_view url) {
  return catalog.indexStore()
      .queryP("SELECT docId FROM " + std::string(table) + " WHERE localUrl == ? LIMIT 1", {url})
      ->mapDataP([](Rows found) { return found.empty() ? Value(false) : found[0].value(0); });
}

}  // namespace

// Only builds the edit and writes nothing. The new id keeps it from changing an earlier entry.
Table ZuCatImport::autoImportEdit(const char* key, std::string_view fact) {
  return {{"docType", kAutoImport},
          {"docId", LkIdGenerator::uuidInLowercaseHex()},
          {"overlay", Table{{"_localOnly", Table{{key, fact}}}}}};
}

Promise<Value, Value> ZuCatImport::hasPhotoBySha256P(Catalog& catalog, std::string_view digest) {
  checkDigest(digest, "hasPhotoBySha256P");
  return findP(catalog, "importSource", digest);
}

Promise<Value> ZuCatImport::hasPhotoByLocalUrlP(Catalog& catalog, std::string_view url) {
  checkText(url, "hasPhotoByLocalUrlP", "localUrl");
  return findByUrlP(catalog, "importSource", url);
}

Promise<Value, Value> ZuCatImport::hasAutoImportedPhotoWithSha256P(Catalog& catalog,
                                                                   std::string_view digest) {
  checkDigest(digest, "hasAutoImportedPhotoWithSha256P");
  // The callback runs after this function has returned, so it holds the catalog by a Ref and has
  // its own copy of the digest. The view could point to text that is gone by then.
  return Promise<Value, Value>(
      AnyPromise(findP(catalog, "autoImportLog", digest)
                     ->mapDataP([catalog = Ref(&catalog),
                                 digest = std::string(digest)](Value id) -> Resolution {
                       // An empty resolution keeps the result of the first search, with its id and
                       // status.
                       if (id.isText()) return {};
                       return findP(*catalog, "importSource", digest);
                     })));
}

Promise<Value> ZuCatImport::hasAutoImportedPhotoAtUrlP(Catalog& catalog, std::string_view url) {
  checkText(url, "hasAutoImportedPhotoAtUrlP", "localUrl");
  return Promise<Value>(AnyPromise(
      findByUrlP(catalog, "autoImportLog", url)
          ->mapDataP([catalog = Ref(&catalog), url = std::string(url)](Value id) -> Resolution {
            // Here the first result is replaced, because the id of a log entry would look like an
            // asset's.
            if (id.isText()) return Outcome::data(true);
            return findByUrlP(*catalog, "importSource", url);
          })));
}

Running<void> ZuCatImport::recordAutoImportUrl(Catalog& catalog, std::string_view url) {
  checkText(url, "recordAutoImportUrl", "localUrl");
  return catalog.docStore().applyOverlayToDocumentP(autoImportEdit("localUrl", url));
}

// This entry has no URL, so only a search by digest can find it.
Running<void> ZuCatImport::recordAutoImportSha256(Catalog& catalog, std::string_view digest) {
  checkDigest(digest, "recordAutoImportSha256");
  return catalog.docStore().applyOverlayToDocumentP(autoImportEdit("sha256", digest));
}

}  // namespace talvo
