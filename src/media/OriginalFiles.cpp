#include "media/OriginalFiles.h"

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

Promise<void> moveOriginalP(const Ref<DocumentStore>& documents, HxIndexStore& index,
                            const Table& photo, const OriginalKind& kind, OriginalsPlace place,
                            const std::shared_ptr<void>& claim) {
  auto writeP = [=, id = std::string(Document::idOf(photo))](const Table& overlay) {
    return documents->applyOverlayToDocumentP(
        {{"docType", Document::kAsset}, {"docId", id}, {"overlay", overlay}});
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
