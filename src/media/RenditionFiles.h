#pragma once

// The JPEGs behind the pictures that HxZuRenditionServer.h shows. They lie in the catalog's data
// cache, each under its MD5, which the photo's document names. One that this device lacks is
// downloaded; one that the service doesn't have, or not as it is since the last edit, is made again
// from the original.

#include <set>

#include "catalog/ZuCatalogService.h"
#include "media/RenditionTimings.h"
#include "runtime/workers/HxWorkerThread.h"
#include "transfers/AssetPicture.h"

namespace talvo {

class RenditionFiles final : public Object {
 public:
  RenditionFiles(Catalog& catalog, std::shared_ptr<RenditionTimings> timings);
  std::string_view className() const noexcept override { return "RenditionFiles"; }

  /// The original, which is downloaded but not kept.
  static constexpr AssetPicture kMaster{"master", "", AssetFields::master, AssetFields::masterLink};

  /// The JPEG itself, downloaded if need be; absent when the data cache has lost it. With
  /// `asStored` a download is first stored, and then read.
  Promise<std::optional<Ref<DataBlob>>> encodedRenditionP(std::string photoId,
                                                          const AssetPicture* rendition,
                                                          bool asStored = false);
  /// See HxZuRenditionServer.
  Promise<void> prepareForCopyP(std::string photoId);

  // For those who show a photo.

  /// Downloads the rendition whenever the service has a better one, as long as somebody holds this.
  AnyBehavior downloaderB(const std::string& photoId, const AssetPicture& rendition);
  /// The MD5 of what has just been downloaded, before the document names it; the given one at
  /// first.
  AnyBehavior downloadedMd5B(const std::string& photoId, const AssetPicture& rendition,
                             const Value& md5);
  /// For one that the data cache has lost, such as when it was damaged.
  Running<void> replaceMissingP(std::string photoId, const AssetPicture* rendition,
                                std::string md5);

  /// The thread's handle of the worker that decodes and makes them.
  static HxWorkerThread& decoder();

 private:
  /// From where, if it has to be.
  static std::optional<std::string> downloadFor(const Table& photo, const AssetPicture& rendition);
  Promise<Ref<DataBlob>> downloadP(const std::string& photoId, const AssetPicture& rendition,
                                   const std::string& url);
  Promise<Ref<DataBlob>> untilDownloadedP(std::string photoId, const AssetPicture* rendition,
                                          std::string url);
  Promise<Ref<DataBlob>> fetchP(std::string photoId, const AssetPicture* rendition,
                                std::string url);
  Running<Ref<DataBlob>> storeP(std::string photoId, const AssetPicture* rendition, std::string url,
                                Ref<DataBlob> jpeg);
  Promise<void> remakeP(std::string photoId, Table photo, std::string original);
  /// Changes the photo's document, if it still names that MD5.
  Running<void> changeP(const std::string& photoId, const AssetPicture& rendition, const Value& md5,
                        const Table& overlay) const;
  /// What the document says of a rendition that is in the data cache.
  void record(Table& overlay, const AssetPicture& rendition, const DataBlob& jpeg,
              const std::string& md5) const;

  const Ref<Catalog> catalog_;
  const Ref<LkDataCache> cache_;
  const std::shared_ptr<RenditionTimings> timings_;
  WeakRegistry<std::string, VariableNode> downloadedMd5s_;  // by rendition and photo
  WeakRegistry<std::string, LkPromise> downloads_;          // by address: screens share them
  std::set<std::string> beingRemade_;
};

}  // namespace talvo
