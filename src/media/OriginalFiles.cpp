#include "media/OriginalFiles.h"

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "catalog/PhotoFiles.h"
#include "transfers/AppFolders.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkFileUtils.h"

namespace talvo {

std::optional<std::string> existingFileOf(const Table& photo, const OriginalKind& kind) {
  const auto stored = kind.path.in(photo);
  if (!stored || stored == "missing") return std::nullopt;
  std::string path = ZuCatalogUploadStatus::checkAndCorrectLocalPath(std::string(*stored));
  return LkFileUtils::exists(path) ? std::optional(path) : std::nullopt;
}

namespace {

/// Whether the service's file, from which it has sent a byte, is as large as the file on this
/// device. Otherwise it may only be a part of the original. True if one of the sizes isn't known.
bool hasSizeOf(const std::optional<std::string>& path, const ServiceAnswer& answer) {
  const std::string range = answer.header("Content-Range").toText();  // such as "bytes 0-0/20480"
  const auto file = path ? LkFileUtils::fileAttributesAtPath(*path) : std::nullopt;
  const size_t slash = range.find('/');
  return !file || slash == range.npos || range.ends_with("/*") ||
         range.substr(slash + 1) == std::to_string(file->fileSize);
}

}  // namespace

Promise<bool> isOnServiceNowP(Ref<ZuUser> user, Ref<DocumentStore> documents, Table photo,
                              const OriginalKind* kind) {
  using namespace AssetFields;
  const bool isFirst =
      kind == &kBaseOriginal && !ZuCatalogUploadStatus::assetOriginalIsValid(photo);
  const auto link = (isFirst ? firstMasterLink : masterLink).href.in(photo);
  if (!link) co_return false;
  const std::string url =
      ZuCatalogUrls::checkForRelativeUrlAndAppendBase(*link, ZuCatalogUrls::baseServerUrl());
  const ServiceAnswer answer =
      co_await settled(user->getP(url, {.requestHeaders = {{"Range", "bytes=0-0"}}}));
  if (answer.isMissing()) {
    Table overlay;
    kind->record.missingInZu.set(overlay, true);
    co_await documents->editP(Document::kAsset, Document::idOf(photo), overlay);
  }
  co_return answer.isData() && PhotoFiles::isFile(answer) &&
      hasSizeOf(existingFileOf(photo, *kind), answer);
}

Promise<void> moveOriginalP(const Ref<DocumentStore>& documents, HxIndexStore& index,
                            const Table& photo, const OriginalKind& kind, OriginalsPlace place,
                            const std::shared_ptr<void>& claim) {
  auto writeP = [=, id = std::string(Document::idOf(photo))](const Table& overlay) {
    return documents->editP(Document::kAsset, id, overlay);
  };
  const auto path = existingFileOf(photo, kind);
  if (!path) {
    Table overlay;
    kind.path.remove(overlay);
    kind.record.all.remove(overlay);
    return writeP(overlay);
  }
  auto noteP = [writeP, &kind, place, claim](const std::string& newPath) {
    Table overlay;
    kind.path.set(overlay, newPath);
    kind.record.isInCacheFolder.set(overlay, place == OriginalsPlace::caches);
    return writeP(overlay);
  };
  constexpr const char* kDocuments = "spindaraDocuments";
  constexpr const char* kCaches = "spindaraCaches";
  if (place == OriginalsPlace::caches)
    return AppFolders::moveP(index, *path, kDocuments, kCaches, noteP);
  return AppFolders::moveP(index, *path,
                           AppFolders::relativePathIn(kCaches, *path) ? kCaches : "caches",
                           kDocuments, noteP);
}

}  // namespace talvo
