#pragma once

// What the tests of uploads share: photos as the import leaves them on Ada's phone, and a sync that
// uploads and downloads everything.

#include "documents/AssetFields.h"
#include "runtime/cache/LkDataCache.h"
#include "transfers/TransfersFixture.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "transfers/ZuCentralUploadTask.h"
#include "util/HxDigest.h"
#include "util/LkData.h"

namespace talvo {

struct UploadFixture : TransfersFixture {
  std::string originalPath(int number) {
    return phone->disk().folders().paths.at("spindaraDocuments") + "/" + id(number) + ".jpg";
  }
  /// Returns where the asset says that its original is now.
  std::string pathNow(int number) {
    Table asset = document("asset", number);
    return std::string(AssetFields::originalFilePath.in(asset).value_or(""));
  }
  Table filesOnService(int number) {
    return cloud.contentsOf(catalogId)[id(number)].table()["files"].table();
  }
  static std::string jpeg(const std::string& text) { return "\xff\xd8\xff" + text; }
  static std::string sha256(const std::string& bytes) {
    return HxDigest::digest(bytes, "SHA256").hex;
  }
  /// Stores a picture in the data cache. Returns its record for the asset's document, as the text
  /// of a Lua table.
  std::string mark(const std::string& text) {
    const std::string md5 = LkData::digest(jpeg(text), "MD5");
    dataOf(store->dataCache()->putP(md5, LkData::make(jpeg(text))));
    return "{revId = \"pending\", md5 = \"" + md5 + "\"}";
  }
  /// Adds a photo as the import leaves it.
  void import(int number, const std::string& original) {
    const std::string path = originalPath(number);
    phone->disk().openToAppend(path)->write(original);
    edit("asset", number,
         R"({captureDate = "2012-05-02T08:07:06", importSource = {contentType = "image/jpeg", )"
         "fileSize = " +
             std::to_string(original.size()) +
             R"(}, _localOnly = {devSettingsLastSetAtRev = "pending", originalFilePath = ")" +
             path + "\", thumbnail = " + mark("thumbnail") +
             ", thumbnail2x = " + mark("thumbnail2x") + ", preview = " + mark("preview") + "}}");
  }

  std::string statusOf(std::string_view type, int number) {
    return ZuCatalogUploadStatus::calculateUploadStatus(document(type, number));
  }
  /// Returns the arguments for the next step of a document's upload.
  ZuCentralUploadTask::Arguments argumentsFor(std::string_view type, const std::string& docId) {
    Table now = dataOf(store->docValueOnceP(type, docId)).table();
    return {.docStore = store,
            .indexStore = index,
            .docType = std::string(type),
            .docId = docId,
            .uploadStatus = ZuCatalogUploadStatus::calculateUploadStatus(now),
            .zuUser = user,
            .catalogUrl = context().catalogUrl};
  }
  Outcome uploadOnce(std::string_view type, const std::string& docId) {
    auto done = ZuCentralUploadTask::uploadP(argumentsFor(type, docId));
    done->runUntilDone();
    world.runUntil([&] { return done->isResolved(); }, 200);
    return done->outcome();
  }
  std::string upload(std::string_view type, int number) {
    return uploadOnce(type, id(number)).toText();
  }

  /// Uploads and downloads everything, as the sync does. Returns how many rounds that took, or
  /// -1 if it doesn't end.
  int sync() {
    for (int round = 1; round < 200; round++) {
      download();
      bool isDone = true;
      for (const auto& [type, docId] : pending()) {
        isDone = false;
        const ZuCentralUploadTask::Result result = uploadOnce(type, docId);
        if (!result.isError() || result.httpStatus == 0) continue;
        if (result.httpStatus != 404)
          outcomeOf(HxZuDownloadTask::reloadDocumentP(context(), type, result.docUrl()));
      }
      if (isDone) return round;
    }
    return -1;
  }
  std::vector<std::pair<std::string, std::string>> pending() {
    std::vector<std::pair<std::string, std::string>> found;
    for (const Table& document : documents()) {
      const std::string status = ZuCatalogUploadStatus::calculateUploadStatus(document);
      if (status != "uploaded" && Document::typeOf(document) != "album_asset")
        found.emplace_back(Document::typeOf(document), Document::idOf(document));
    }
    return found;
  }
  std::vector<Table> documents() {
    Table page = dataOf(store->changedDocsP({{"fromChangeCounter", 1}, {"limit", 50}})).table();
    std::vector<Table> all;
    for (const Value& document : page.items()) all.push_back(document.table());
    return all;
  }
};

}  // namespace talvo
