// Uploads the renditions, the proxy and the original of an asset.

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/Format.h"
#include "core/HxArguments_uuid.h"
#include "core/LkLogging.h"
#include "kernel/NyUri.h"
#include "runtime/cache/LkDataCache.h"
#include "transfers/AppFolders.h"
#include "transfers/HxVideoTranscodingOptions.h"
#include "transfers/HxZuContentTypes.h"
#include "transfers/MissingPictures.h"
#include "transfers/UploadSteps.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "transfers/ZuCentralChunkedUpload.h"
#include "transfers/ZuCentralUploadUtils.h"
#include "util/LkFileUtils.h"
#include "util/LkJsonEncoder.h"
#include "util/LkPrefs.h"

namespace talvo {

using namespace AssetFields;
using ZuCatalogUploadStatus::checkAndCorrectLocalPath;
using ZuCentralUploadUtils::Binary;
using ZuCentralUploadUtils::filter201;

namespace {

constexpr double kShortVideo = 600;  // seconds

Log& log() { return LkLogging::log("ZuCentralUploadTask"); }

/// Moves a file that the service has too to the caches, where it may be purged.
Promise<void> moveToCachesP(const Upload& upload, const std::string& path,
                            const AppFolders::RecordPath& recordP) {
  return AppFolders::moveUnlessLockedP(*upload.arguments.indexStore, path, "spindaraDocuments",
                                       "spindaraCaches", recordP);
}

enum class Kind : bool { rendition, file };
/// Returns the revision that a binary belongs to: that of the device's renditions, or else the
/// latest one that the service has.
std::string revisionFor(const Upload& upload, Kind kind) {
  // The field may also be "pending", or "reverted" to what the service has.
  auto isKnown = [](const auto& revision) {
    return revision && HxArguments_uuid::isUuid(Value(*revision));
  };
  const Table& asset = upload.document;
  if (!upload.newRevId.empty()) return upload.newRevId;
  const std::string latest = upload.latestRevision();
  // If the service was set back to a time before the original, it may have lost its revision, too.
  const bool isSetBack = original.zuUrl.in(asset) && !masterLink.href.in(asset);
  if (kind == Kind::file && isSetBack && !latest.empty()) return latest;
  if (auto set = devSettingsLastSetAtRev.in(asset); isKnown(set)) return std::string(*set);

  const bool isRendition = kind == Kind::rendition;
  log().warn(isRendition ? "Unable to find latest rev ID to attach rendition to, falling back to "
                           "current rev ID"
                         : "Unable to find first rev ID to attach master to, falling back to "
                           "current rev ID");
  if (auto current = centralRevisionId.in(asset); isKnown(current)) return std::string(*current);

  if (!latest.empty()) {
    if (!isRendition)
      log().warn(
          "Unable to find first rev ID or even local current rev ID to attach master to, falling "
          "back to Zu-provided current rev ID");
    return latest;
  }
  log().error("attempting to upload photo %s, but whichRevision is 'pending': docValue = %s",
              upload.arguments.docId, asset);
  throw Error(formatText("attempting to upload photo %s, but whichRevision is 'pending'",
                         upload.arguments.docId));
}

std::string revisionUrl(const Upload& upload, const std::string& revision) {
  return upload.docUrl + "/revisions/" + revision;
}
/// Returns the path of a URL, which is how the service's links name it.
std::string linkPath(const std::string& url) { return NyUri(url).rawPath; }

bool exists(const std::string& path) { return LkFileUtils::exists(path).has_value(); }

/// Returns whether a file that the service has just denied is really gone. It also denies for a
/// moment what it has.
Promise<bool> isGoneP(const Upload& upload, std::string href) {
  const ServiceAnswer answer = co_await settled(upload.arguments.zuUser->getP(
      ZuCatalogUrls::checkForRelativeUrlAndAppendBase(href, upload.baseUrl),
      {.requestHeaders = {{"Range", "bytes=0-0"}}}));
  co_return answer.isMissing();
}

/// Asks the service to make the rendition, if that is wanted.
Promise<void> updateRenditionP(Upload& upload, const AssetPicture* picture, std::string revision) {
  const auto size = picture->fields.zuUpdateRendition.in(upload.document);
  if (!size) co_return;
  upload.nop = false;
  const std::string url =
      revisionUrl(upload, revision) + ZuCentralUploadUtils::rendition(picture->type).path;
  upload.arguments.errorCaptureForDoc->set(std::string(picture->name) + "-updateRenditionPostUrl",
                                           url);
  const HttpOptions options{.requestMethod = "POST",
                            .requestHeaders = {{"Accept", "application/json"},
                                               {"X-Rendition-Type", picture->type},
                                               {"X-Rendition-Width", (*size)["width"].toText()},
                                               {"X-Rendition-Height", (*size)["height"].toText()}},
                            .returnHttpErrorsAsData = true};
  const ServiceAnswer answer = co_await upload.putP(url, {}, options);
  Table overlay;
  if (answer.isMissing()) {
    // The service may have lost the original.
    const auto master = masterLink.href.in(upload.document);
    if (master && co_await isGoneP(upload, std::string(*master))) {
      original.missingInZu.set(overlay, true);
      co_await upload.applyOverlayP(overlay);
    }
    co_await filter201(answer, picture->name, url);
    co_return;
  }
  picture->fields.zuUpdateRendition.remove(overlay);
  if (answer.isLastingRefusal()) {
    log().error("The service can't make %s of photo ID %s: %s", picture->name,
                upload.arguments.docId, answer.reason());
  } else {
    co_await filter201(answer, picture->name, url);
    picture->link.href.set(overlay, linkPath(url));
  }
  co_await upload.applyOverlayP(overlay);
}

/// Marks a rendition as missing, because the device doesn't have it or the service refuses it. The
/// service makes it once it has the original. Until then the rendition must not hold up the others.
Running<void> markRenditionMissingP(const Upload& upload, const AssetPicture& picture,
                                    const std::string& revision) {
  Table mark;
  picture.markAsMissing(mark, upload.document, revision);
  return upload.applyOverlaysP({{mark, &picture.fields.md5}});
}

Promise<void> putRenditionP(Upload& upload, const AssetPicture* picture, std::string revision,
                            Ref<DataBlob> jpeg) {
  upload.nop = false;
  const Binary binary = ZuCentralUploadUtils::rendition(picture->type);
  const std::string url = revisionUrl(upload, revision) + binary.path;
  const std::string name = picture->name;
  upload.arguments.errorCaptureForDoc->set(name + "-putUrl", url);
  const ServiceAnswer answer =
      co_await settled(upload.putP(url, jpeg, {.requestHeaders = binary.headers}));
  if (answer.isError() && answer.httpStatus == 415) {
    log().error("The service doesn't take %s of photo ID %s", name, upload.arguments.docId);
    co_return co_await markRenditionMissingP(upload, *picture, revision);
  }
  const std::string md5(*picture->fields.md5.in(upload.document));
  co_await filter201(answer, name, url, md5);

  Table link, mark;
  picture->link.href.set(link, linkPath(url));
  picture->link.invalid.remove(link);
  picture->fields.renditionId.set(mark, binary.path.substr(binary.path.rfind('/') + 1));
  if (picture->isNew(upload.document)) picture->fields.revId.set(mark, revision);
  // The mark is only for the picture that was sent. One that has replaced it since has still to be
  // sent.
  co_await upload.applyOverlaysP({{link}, {mark, &picture->fields.md5}});
}

/// Creates the pictures of a photo that the service doesn't have, from the original.
Promise<void> makePicturesP(const Upload& upload) {
  const std::string_view path = originalFilePath.in(upload.document).value_or("missing");
  return MissingPictures::createP(upload.arguments.docStore, upload.arguments.docId,
                                  upload.document, checkAndCorrectLocalPath(std::string(path)));
}

}  // namespace

Promise<void> UploadSteps::uploadAssetRenditionP(Upload& upload, const AssetPicture* picture) {
  const Table& asset = upload.document;
  const auto md5 = picture->fields.md5.in(asset);
  const bool isToBeSent = md5 && (AssetPicture::isLookNew(asset) ||
                                  picture->state(asset) == AssetPicture::State::toBeSent);
  if (!isToBeSent && !picture->isToBeRequested(asset)) co_return co_await Upload::idleP();
  const std::string revision = revisionFor(upload, Kind::rendition);
  if (!isToBeSent) co_return co_await updateRenditionP(upload, picture, revision);
  const auto jpeg = co_await upload.arguments.docStore->dataCache()->getP(std::string(*md5));
  if (jpeg) {
    co_await putRenditionP(upload, picture, revision, *jpeg);
    co_return co_await updateRenditionP(upload, picture, revision);
  }
  log().warn("No data in cache for %s for photo ID %s. Huh.", picture->name,
             upload.arguments.docId);
  const Outcome made = co_await settled(makePicturesP(upload));
  if (made.isData()) co_return;  // they are sent in a later step
  co_await markRenditionMissingP(upload, *picture, revision);
}

Promise<void> UploadSteps::uploadAssetProxyP(Upload& upload) {
  const Table& asset = upload.document;
  if (!AssetPicture::isProxyToBeSent(asset)) co_return co_await Upload::idleP();
  const std::string path = checkAndCorrectLocalPath(std::string(*proxyFilePath.in(asset)));
  if (!exists(path)) {
    Table missing;
    proxyFilePath.set(missing, "missing");
    co_return co_await upload.applyOverlayP(missing);
  }
  upload.nop = false;
  const Binary binary = ZuCentralUploadUtils::proxy("2048");
  const std::string url = revisionUrl(upload, revisionFor(upload, Kind::file)) + binary.path;
  upload.arguments.errorCaptureForDoc->set("proxy-putUrl", url);
  const HttpOptions options{.requestHeaders = binary.headers,
                            .returnHttpErrorsAsData = true,
                            .dataFormat = HttpOptions::DataFormat::filePath};
  const ServiceAnswer answer = co_await upload.putP(url, path, options);
  co_await filter201(answer, "proxy", url, path);
  co_await moveToCachesP(upload, path, [upload = Ref(&upload), url](const std::string& newPath) {
    Table overlay;
    proxyFilePath.set(overlay, newPath);
    proxyZuUrl.set(overlay, linkPath(url));
    proxyLink.href.set(overlay, linkPath(url));
    return upload->applyOverlayP(overlay);
  });
}

namespace {

/// Makes the service copy another asset's master, so that nothing needs to be sent.
Promise<void> copyMasterP(Upload& upload) {
  upload.nop = false;
  const std::string url = revisionUrl(upload, revisionFor(upload, Kind::file)) + "/master";
  const std::string source(*copyMasterFrom.in(upload.document));
  const std::string body = LkJsonEncoder::encodeZuUploadJson(Table{{"file_href", source}});
  const ServiceAnswer answer = co_await upload.putP(url, body, ZuCentralUploadUtils::jsonOptions());
  Table overlay;
  copyMasterFrom.remove(overlay);
  if (answer.isMissing() && co_await isGoneP(upload, source)) {
    // This asset may have a file of its own to send. If not, one is looked for, or else the asset
    // is shown as one whose original is lost.
    if (!originalFilePath.in(upload.document)) recoveryEffort.set(overlay, "original");
  } else {
    co_await filter201(answer, "assetOriginalViaCopy", url, body);
    original.zuUrl.set(overlay, linkPath(url));
    masterLink.href.set(overlay, linkPath(url));
  }
  co_await upload.applyOverlayP(overlay);
}

/// Records that the service has the original.
Promise<void> recordOriginalP(const Upload& upload, const std::string& url,
                              const std::string& path) {
  auto recordP = [upload = Ref(&upload), url](const std::string& newPath) {
    Table overlay;
    original.zuUrl.set(overlay, linkPath(url));
    original.missingInZu.remove(overlay);
    original.doNotBackUpFlagSet.set(overlay, true);
    if (AppFolders::relativePathIn("spindaraCaches", newPath))
      original.isInCacheFolder.set(overlay, true);
    originalFilePath.set(overlay, newPath);
    masterLink.href.set(overlay, linkPath(url));
    masterLink.invalid.remove(overlay);
    if (chunkedUpload.in(upload->document)) chunkedUpload.remove(overlay);
    return upload->applyOverlayP(overlay);
  };
  if (!LkPrefs::get("DownloadOriginals").isTrue()) return moveToCachesP(upload, path, recordP);
  if (AppFolders::relativePathIn("spindaraDocuments", path))
    (void)LkFileUtils::setDoNotBackUpFlag(path);
  return recordP(path);
}

HttpOptions optionsForOriginal(const Table& asset) {
  const std::string type(contentType.in(asset).value_or("image/jpeg"));
  HttpOptions options{.requestHeaders = ZuCentralUploadUtils::master(type).headers,
                      .timeout = 60,
                      .returnHttpErrorsAsData = true};
  if (HxZuContentTypes::isVideo(type)) {
    const Table duration = videoDuration.in(asset).value_or(Table());
    const Value &seconds = duration[1], &scale = duration[2];
    const bool isShort = seconds.isNumber() &&
                         seconds.number() / (scale.isNumber() ? scale.number() : 1) < kShortVideo;
    auto [name, value] = HxVideoTranscodingOptions::zuTranscodingHeaders(isShort);
    options.requestHeaders.add(name, value);
  }
  return options;
}

}  // namespace

Promise<void> UploadSteps::uploadAssetOriginalP(Upload& upload) {
  const Table& asset = upload.document;
  if (AssetPicture::isOriginalSent(asset)) co_return co_await Upload::idleP();
  if (copyMasterFrom.in(asset)) co_return co_await copyMasterP(upload);
  const auto stored = originalFilePath.in(asset);
  if (!stored || stored == "missing") co_return co_await Upload::idleP();
  const std::string path = checkAndCorrectLocalPath(std::string(*stored));
  if (!exists(path)) {
    Table missing;
    originalFilePath.set(missing, "missing");
    recoveryEffort.set(missing, "original");
    co_return co_await upload.applyOverlayP(missing);
  }

  upload.nop = false;
  // Nobody has pictures of the photo: the device that imported it was lost, or lost its documents,
  // before it had sent any. Or the service had made them, and has lost them. But if it still has to
  // make them, it needs the original first.
  if (thumbnail.md5.in(asset).value_or("missing") == "missing" && !thumbnailLink.href.in(asset) &&
      !thumbnail.zuUpdateRendition.in(asset)) {
    const Outcome made = co_await settled(makePicturesP(upload));
    if (made.isData()) co_return;  // the pictures are sent first
    log().warn("There are no pictures of photo ID %s: %s", upload.arguments.docId, made.message());
  }

  std::string url = revisionUrl(upload, revisionFor(upload, Kind::file)) + "/master";
  upload.arguments.errorCaptureForDoc->set("original-putUrl", url);
  HttpOptions options = optionsForOriginal(asset);
  const auto attributes = LkFileUtils::fileAttributesAtPath(path);
  if (attributes && attributes->fileSize > ZuCentralChunkedUpload::minSizeForChunking()) {
    if (!co_await ZuCentralChunkedUpload::doChunkedUploadP(upload, url, options, path)) co_return;
    // The photo may have got another revision since the first part was sent.
    url = *assemblyUrl.in(asset);
  } else {
    options.dataFormat = HttpOptions::DataFormat::filePath;
    const ServiceAnswer answer = co_await upload.putP(url, path, options);
    co_await filter201(answer, "original", url, path);
  }
  co_await recordOriginalP(upload, url, path);
}

}  // namespace talvo
