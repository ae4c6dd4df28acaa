#include "import/ZuCatImport.h"

#include "accounts/ZuUserSettings.h"
#include "catalog/PhotoFiles.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuEpoch.h"
#include "images/LkImportJpegService.h"
#include "media/HxZuPurgeSettings.h"
#include "platform/LkDeviceUtils.h"
#include "runtime/cache/LkDataCache.h"
#include "transfers/AppFolders.h"
#include "transfers/AssetPicture.h"
#include "util/HxDigest.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

using ZuCatImport::autoImportEdit;
using ZuCatImport::NewPhoto;
using namespace AssetFields;

/// Returns an error if the photo can't be added to the catalog.
std::optional<Outcome> validationErrorOf(const NewPhoto& photo) {
  const auto bytes = fileSize.in(photo.imageInfo);
  if (!bytes)
    return Outcome::error("ZuCatalogService:addPhoto: the size of the original is missing");
  if (*bytes > LkImportJpegService::kLargestPhoto && photo.imageInfo["video"].isAbsent())
    return Outcome::error("incompatibleFileSize");
  for (const auto& [data, name] :
       {std::pair(&photo.thumbData, "thumbData"), {&photo.previewData, "previewData"}})
    if (!*data) return Outcome::error(std::string(name) + " is not a LkData");
  if (!photo.originalData && photo.originalPath.empty() && photo.alreadyCopiedPath.empty())
    return Outcome::error(
        "ZuCatalogService:addPhoto: either originalData or originalPath or alreadyCopiedPath must "
        "be provided");
  const std::string_view date = captureDate.in(photo.imageInfo).value_or("");
  if (!LkDate::isLike(date.substr(0, 10), "0000-00-00"))
    return Outcome::error(
        "ZuCatalogService:addPhoto: imageInfo.captureDate must contain a date in ISO 8601 format "
        "yyyy-mm-dd");
  if (sha256.in(photo.imageInfo).value_or("").size() != 64)
    return Outcome::error("ZuCatalogService:addPhoto: the SHA-256 of the import source is invalid");
  return std::nullopt;
}

/// The files that have been written for a new photo. They are deleted at the end, unless `paths`
/// has been cleared.
struct WrittenFiles {
  WrittenFiles() = default;
  WrittenFiles(const WrittenFiles&) = delete;
  ~WrittenFiles() {
    for (const std::string& path : paths) (void)LkFileUtils::remove(path);
  }
  std::vector<std::string> paths;
};

std::string nameIn(const Catalog& catalog, const Table& info, std::string_view ending = {}) {
  return PhotoFiles::pathIn(catalog.originalsFolderDocuments(), info, ending);
}

/// Writes the original into the catalog's folder, and returns its path. Returns an error if a
/// copied file doesn't have the expected digest, since memory cards and networks may fail at any
/// time.
Outcome writeOriginal(const NewPhoto& photo, const std::string& path) {
  if (photo.originalData) {
    Outcome saved = LkFileUtils::saveToUniquelyNamedFile(photo.originalData->view(), path);
    if (saved.isData()) PhotoFiles::setDate(saved[0].toText(), photo.imageInfo);
    return saved;
  }
  const bool isOwn = photo.originalPath.empty();
  Outcome copied = isOwn ? LkFileUtils::moveToUniquelyNamedFile(photo.alreadyCopiedPath, path)
                         : LkFileUtils::copyToUniquelyNamedFile(photo.originalPath, path);
  if (!copied.isData() || isOwn) return copied;
  const std::string written = copied[0].toText();
  if (HxDigest::digestFile(written, "SHA256").hex == sha256.in(photo.imageInfo)) return copied;
  (void)LkFileUtils::remove(written);
  return Outcome::error("The file has changed while it was read");
}

Outcome writeFiles(const Catalog& catalog, const NewPhoto& photo, const std::string& path,
                   Table& info, WrittenFiles& written) {
  if (Outcome made = LkFileUtils::mkdir(LkPathUtils::parent(path)); !made.isData()) return made;
  if (photo.proxyData) {
    Outcome proxy = LkFileUtils::saveToUniquelyNamedFile(photo.proxyData->view(),
                                                         nameIn(catalog, info, "_proxy.dng"));
    if (!proxy.isData()) return proxy;
    written.paths.push_back(proxy[0].toText());
    proxyFilePath.set(info, written.paths.back());
    proxySize.set(info, static_cast<double>(photo.proxyData->view().size()));
  }
  Outcome saved = writeOriginal(photo, path);
  if (!saved.isData()) return saved;
  written.paths.push_back(saved[0].toText());
  return saved;
}

/// Adds the records that describe the renditions and files. The files have to be stored before
/// these records.
void describeFiles(Table& info, const NewPhoto& photo, std::optional<int64_t> epoch) {
  auto describe = [&](const AssetPicture& picture, const Ref<DataBlob>& data) {
    if (!data) return;
    picture.markAsNew(info);
    picture.fields.md5.set(info, HxDigest::digest(data->view(), "MD5").hex);
    picture.fields.size.set(info, static_cast<double>(data->view().size()));
    if (epoch) picture.fields.epoch.set(info, *epoch);
  };
  describe(AssetPicture::kThumbnail, photo.thumbData);
  describe(AssetPicture::kThumbnail2x, photo.thumbnail2xData);
  describe(AssetPicture::kPreview, photo.previewData);
  original.isInCacheFolder.set(info, false);
  original.size.set(info, *fileSize.in(info));
  if (!epoch) return;
  original.epoch.set(info, *epoch);
  if (photo.proxyData) proxyEpoch.set(info, *epoch);
}

Running<void> storeRenditionsP(const Catalog& catalog, const Table& info, const NewPhoto& photo) {
  Table blobs;
  auto add = [&](const Rendition& rendition, const Ref<DataBlob>& data) {
    if (data) blobs.set(*rendition.md5.in(info), data);
  };
  add(preview, photo.previewData);
  add(thumbnail, photo.thumbData);
  add(thumbnail2x, photo.thumbnail2xData);
  return catalog.docStore().dataCache()->putAllP(blobs);
}

/// Returns the edits that make the next automatic import skip the photo.
Table logEdits(const NewPhoto& photo) {
  Table edits;
  if (!photo.isAutoImported) return edits;
  edits.append(autoImportEdit("sha256", *sha256.in(photo.imageInfo)));
  if (auto url = localUrl.in(photo.imageInfo)) edits.append(autoImportEdit("localUrl", *url));
  return edits;
}

/// Adds a photo that the catalog doesn't have: its files first, its document last.
Promise<std::string> storeP(Catalog& catalog, NewPhoto photo) {
  Table info = photo.imageInfo.copy();
  originalCaptureDate.set(info, *captureDate.in(info));
  info.set("version", 1);
  importedOnDevice.set(info, LkDeviceUtils::current().deviceName);
  importedBy.set(info, catalog.zuUserId());
  importTimestamp.set(info, LkDate::timeInIso8601Format({}, /*isLocal=*/true));

  describeFiles(info, photo, ZuEpoch::currentEpoch(catalog));
  WrittenFiles files;
  const std::string path = co_await AppFolders::writeP(
      catalog.indexStore(), nameIn(catalog, info),
      [&](const std::string& path) { return writeFiles(catalog, photo, path, info, files); });
  originalFilePath.set(info, path);
  files.paths.back() = path;
  // A large original may take minutes, and renditions without a photo would be purged meanwhile.
  // So they are stored after it.
  co_await storeRenditionsP(catalog, info, photo);

  const std::string id = LkIdGenerator::uuidInLowercaseHex();
  // A single write, since automatic import may only skip a photo that is in the catalog.
  Table edits = logEdits(photo);
  edits.append(Table{
      {"docType", Document::kAsset}, {"docId", id}, {"overlay", info}, {"addRevTimestamp", true}});
  const Running<void> document = catalog.docStore().applyOverlaysP(edits);
  // From now on, the photo may be in the catalog even if no result arrives, for example because the
  // app quits. So its files are deleted only after an error.
  const auto paths = std::exchange(files.paths, {});
  const Outcome stored = co_await settled(document);
  if (stored.isError()) files.paths = paths;
  co_return stored.isData() ? Outcome::data(id) : stored;
}

Promise<std::string> importFactP(Catalog& catalog, std::string assetId, const Field<Text>* field,
                                 const char* missing) {
  const Outcome photo = co_await settled(ZuCatPhotoInfo::photoInfoP(catalog, assetId));
  const Table asset = photo.isData() ? photo[0].table() : Table();
  const auto fact = field->in(asset);
  if (!fact) co_return Outcome::error(missing);
  co_return std::string(*fact);
}

}  // namespace

Promise<void> ZuCatImport::checkSpaceP(Catalog& catalog) {
  const double free = co_await HxZuPurgeSettings::freeSpaceP(catalog.docStore().dataCache());
  if (free < HxZuPurgeSettings::minimumFreeSpace()) co_await Outcome::error("LowDiskSpace");
}

Running<std::string> ZuCatImport::addPhotoP(Catalog& catalog, NewPhoto photo) {
  // After a failure, the photo library's copy is deleted. It may be a large video, and the disk
  // full.
  WrittenFiles copy;
  if (!photo.alreadyCopiedPath.empty()) copy.paths = {photo.alreadyCopiedPath};
  ZuUserSettings::addToPendingUploadCountP(catalog.zuUser(), catalog.getCatalogId(), 1);
  co_await checkSpaceP(catalog);
  if (auto error = validationErrorOf(photo)) co_await *error;
  Value known;
  if (!photo.isKnownToBeNew)
    known = std::get<0>(co_await hasPhotoBySha256P(catalog, *sha256.in(photo.imageInfo)));
  catalog.countPhotoAdded();
  if (!known.isText()) {
    const std::string id = co_await storeP(catalog, photo);
    copy.paths.clear();  // it has been moved
    co_return id;
  }
  if (const Table edits = logEdits(photo); !edits.empty())
    co_await catalog.docStore().applyOverlaysP(edits);
  co_return known.toText();
}

Running<void> ZuCatImport::restoreOriginalP(Catalog& catalog, std::string assetId, NewPhoto photo) {
  const Table asset = co_await ZuCatPhotoInfo::photoInfoP(catalog, assetId);
  if (sha256.in(asset) != sha256.in(photo.imageInfo))
    co_await Outcome::error("This is the original of another photo");
  co_await checkSpaceP(catalog);
  co_await LkFileUtils::mkdir(LkPathUtils::parent(nameIn(catalog, asset)));
  Table overlay;
  originalFilePath.set(overlay,
                       co_await AppFolders::writeP(
                           catalog.indexStore(), nameIn(catalog, asset),
                           [&](const std::string& path) { return writeOriginal(photo, path); }));
  original.isInCacheFolder.set(overlay, false);
  recoveryEffort.set(overlay, "mission accomplished");
  // If the original gets lost again, it's searched for there.
  if (auto source = localUrl.in(photo.imageInfo)) localUrl.set(overlay, *source);
  if (originalStatus.in(asset)) {
    originalStatus.remove(overlay);
    importedOnDevice.set(overlay, LkDeviceUtils::current().deviceName);
    for (const auto* field : {&importedFilePath, &importedAssetUrl})
      if (auto source = field->in(photo.imageInfo)) field->set(overlay, *source);
  }
  co_await catalog.docStore().editP(Document::kAsset, assetId, overlay);
}

Promise<std::string> ZuCatImport::getImportDeviceForPhotoP(Catalog& catalog,
                                                           std::string_view assetId) {
  return importFactP(catalog, std::string(assetId), &importedOnDevice,
                     "ImportMethods:getImportDeviceForPhotoP no import device data for this asset");
}

Promise<std::string> ZuCatImport::getImportedByForPhotoP(Catalog& catalog,
                                                         std::string_view assetId) {
  return importFactP(catalog, std::string(assetId), &importedBy,
                     "ImportMethods:getImportedByForPhotoP no import data for this asset");
}

}  // namespace talvo
