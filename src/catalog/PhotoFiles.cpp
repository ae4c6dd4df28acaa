/*
 * Downloads a photo's file, works out where it belongs on disk, writes it there and gives it its
 * date. The functions keep no state and leave it to the caller to combine them, except that a
 * download is checked with `isFile` before it counts as a success. Saving creates the folder, so a
 * path can be computed before its folder exists.
 */
#include "catalog/PhotoFiles.h"

#include "accounts/ZuCatalogUrls.h"
#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuFilePaths.h"
#include "documents/AssetFields.h"
#include "util/LkData.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

bool PhotoFiles::isFile(const ServiceAnswer& answer) {
  const std::string_view bytes = answer.body().as<DataBlob>()->view();
  const size_t begin = bytes.find_first_not_of(" \t\r\n");
  // The test against npos has to come first, since an empty or blank body has no character to look
  // at. For "\r\n <html>", `begin` is 3, and the '<' there gives the page away whatever its
  // content type says.
  return begin != bytes.npos && bytes[begin] != '<' &&
         !HxHttpClient::responseMatchesContentType(answer.info(), "text/html");
}

HttpResult PhotoFiles::downloadP(Catalog& catalog, std::string url, Progress progress) {
  const HttpDownload download = catalog.zuUser().getP(
      ZuCatalogUrls::checkForRelativeUrlAndAppendBase(url, ZuCatalogUrls::baseServerUrl()),
      {.wantDownloadProgress = true});
  // Keeps this behaviour until the download has ended.
  const Behavior updates = download.progressB->onDataB(
      [progress](double received, double total) { progress.set(received, total); });
  const ServiceAnswer answer = co_await settled(download);
  ZuCatHelperFns::processHttpRequestResult(catalog, answer);
  // Only data is inspected; a failed answer skips this and is returned as it is.
  if (answer.isData() && !isFile(answer))
    co_return Outcome::error("Something else came in place of the photo");
  co_return answer;
}

std::string PhotoFiles::pathIn(const std::string& folder, const Table& photo,
                               std::string_view ending) {
  return LkPathUtils::child(
      ZuFilePaths::originalsFolderForDate(folder, AssetFields::captureDate.in(photo).value_or("")),
      ZuCatHelperFns::importFileNameFromPhotoInfo(photo, ending));
}

Outcome PhotoFiles::save(const DataBlob& bytes, const std::string& path) {
  if (Outcome made = LkFileUtils::mkdir(LkPathUtils::parent(path)); !made.isData()) return made;
  return LkData::saveToUniquelyNamedFile(bytes, path);
}

void PhotoFiles::setDate(const std::string& path, const Table& photo) {
  auto created = AssetFields::fileCreationDate.in(photo);
  if (!created) created = AssetFields::captureDate.in(photo);
  // With neither date, the file keeps the dates it got when it was written.
  if (!created) return;
  const std::string date(*created);
  (void)LkFileUtils::setFileAttributesAtPath(
      path, {.fileCreationDate = date, .fileModificationDate = date});
}

}  // namespace talvo
