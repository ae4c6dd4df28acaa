#pragma once

// Provides the JPEGs of the pictures that HxZuRenditionServer.h shows. The catalog's data cache
// stores each JPEG under its MD5, which the photo's document contains. A JPEG that this device
// doesn't have is downloaded. If a screen needs it, and the service doesn't have it either, or only
// from before the last edit, it's made again from the original.

#include <set>

#include "catalog/ZuCatalogService.h"
#include "media/RenditionMd5s.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class RenditionFiles final : public Object {
 public:
  RenditionFiles(Catalog& catalog, const Ref<RenditionMd5s>& md5s,
                 std::shared_ptr<RenditionTimings> timings);
  std::string_view className() const noexcept override { return "RenditionFiles"; }

  /// The original. It's downloaded, but not stored.
  static constexpr AssetPicture kMaster{"master", "", AssetFields::master, AssetFields::masterLink};

  /// Resolves with the rendition's JPEG. Downloads it first if necessary, and stores it in the data
  /// cache. With `asStored`, resolves with what was stored: a newer JPEG, if the photo was edited
  /// during the download. Resolves with std::nullopt if the data cache has lost the JPEG. Fails if
  /// the photo is unknown, or if neither this device nor the service has the rendition.
  Promise<std::optional<Ref<DataBlob>>> encodedRenditionP(std::string photoId,
                                                          const AssetPicture* rendition,
                                                          bool asStored = false);
  /// See HxZuRenditionServer::prepareForCopyP.
  Promise<void> prepareForCopyP(std::string photoId);

  // For screens that show a photo.

  /// Returns a behaviour that downloads the rendition whenever the service has a newer one, for as
  /// long as somebody holds the behaviour.
  Behavior<std::optional<Ref<DataBlob>>> downloaderB(const std::string& photoId,
                                                     const AssetPicture& rendition);
  /// Called when the data cache has lost the JPEG with this MD5, for example because it was
  /// damaged. Makes the rendition again from the original, or removes its record from the photo's
  /// document, so that `downloaderB` downloads it. Does nothing if neither is possible, or if the
  /// document has another MD5 by now.
  Running<void> replaceMissingP(std::string photoId, const AssetPicture* rendition,
                                std::string md5);

  /// This thread's connection to the worker that decodes and makes renditions.
  static HxWorkerThread& decoder();

 private:
  /// Returns the URL from which the rendition has to be downloaded, or std::nullopt if no download
  /// is needed or possible.
  static std::optional<std::string> urlToDownload(const Table& photo,
                                                  const AssetPicture& rendition);
  Promise<Ref<DataBlob>> downloadP(const std::string& photoId, const AssetPicture& rendition,
                                   const std::string& url);
  Promise<Ref<DataBlob>> downloadWithRetriesP(std::string photoId, const AssetPicture* rendition,
                                              std::string url);
  Promise<Ref<DataBlob>> fetchP(std::string photoId, const AssetPicture* rendition,
                                std::string url);
  Running<Ref<DataBlob>> storeP(std::string photoId, const AssetPicture* rendition, std::string url,
                                Ref<DataBlob> jpeg);
  /// Applies the overlay to the photo's document, but only if the document still contains this MD5
  /// for the rendition.
  Running<void> applyIfUnchangedP(const std::string& photoId, const AssetPicture& rendition,
                                  const Value& md5, const Table& overlay) const;

  const Ref<Catalog> catalog_;
  const Ref<LkDataCache> cache_;
  const Ref<RenditionMd5s> md5s_;
  const std::shared_ptr<RenditionTimings> timings_;
  WeakRegistry<std::string, LkPromise> downloads_;  // by URL; screens share them
  std::set<std::string> beingRemade_;
};

}  // namespace talvo
