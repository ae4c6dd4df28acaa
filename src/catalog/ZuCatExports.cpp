/*
 * Stores an export under a fresh id in the "exports" table of the photo's document. The entry
 * point checks the required texts and settles the user and the time at once. A coroutine then
 * waits for the photo's document, takes from it what the caller left out, and resolves with the
 * new id after the edit has completed.
 */
#include "catalog/ZuCatExports.h"

#include "catalog/CatalogDocuments.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "core/LkTableUtils.h"
#include "documents/Document.h"
#include "util/LkDate.h"
#include "util/LkIdGenerator.h"

namespace talvo {

namespace {

using LkTableUtils::derefOpt;

void checkIsGiven(std::string_view text, const char* name) {
  if (text.empty())
    throw Error("ZuCatalogService:recordExportP: " + std::string(name) + " missing");
}

// The id and the record are copies, because the coroutine still uses them after it has waited for
// the document.
Promise<std::string> addExportP(Catalog& catalog, std::string photoId, Table record) {
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  auto fill = [&](const char* key, const Value& known) {
    // A value from the caller wins over the photo's, even an orientation of 0, since only an
    // absent one is filled in.
    if (record[key].isAbsent()) record.set(key, known);
  };
  fill("sha256", derefOpt(photo, "importSource", "sha256"));
  fill("userOrientation", derefOpt(photo, "develop", "userOrientation"));
  fill("developSettingsDigest", photo["develop"]);
  // Each export gets a key of its own, even a second one to the same service.
  const std::string exportId = LkIdGenerator::uuidInLowercaseHex();
  co_await CatalogDocuments::editP(catalog, Document::kAsset, photoId,
                                   {{"exports", Table{{exportId, record}}}});
  co_return exportId;
}

}  // namespace

Running<std::string> ZuCatExports::recordExportP(Catalog& catalog, const Export& exported) {
  checkIsGiven(exported.serviceId, "serviceId");
  checkIsGiven(exported.serviceName, "serviceName");
  checkIsGiven(exported.photoId, "photoId");
  const Table record{
      {"serviceId", exported.serviceId},
      {"serviceName", exported.serviceName},
      {"remoteId", exported.remoteId},
      {"url", exported.url},
      {"userId", exported.userId.value_or(catalog.zuUserId())},
      {"sha256", exported.sha256},
      {"exportedAtTime", exported.exportedAtTime.value_or(LkDate::timeInIso8601Format())},
      {"userOrientation", exported.userOrientation},
      {"developSettingsDigest", exported.developSettingsDigest}};
  return addExportP(catalog, exported.photoId, record);
}

}  // namespace talvo
