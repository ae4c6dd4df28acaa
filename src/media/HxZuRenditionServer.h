#pragma once

// Provides the pictures of a catalog's photos for the screens:
//
//   HxZuRenditionServer& pictures = HxZuRenditionServer::of(*catalog);
//   Behavior cell = pictures.thumbnailB(photoId);
//   cell->onDataB([](std::optional<Ref<LkImage>> picture) { ... });
//   cell->close();
//
// The behaviour's first value is the best picture that is available: nothing at first, then perhaps
// a smaller picture, and finally the requested one. Its second value is the name of the rendition.
// RenditionFiles.h downloads renditions that this device doesn't have.
//
// All requests for the same photo share one lookup, one download and one decoded picture. Close the
// behaviour when the photo is no longer shown: then a download that is still waiting won't start.
//
// The server decides which renditions a screen shows and when they are loaded. RenditionMd5s.h
// finds their keys in the data cache, and DecodedPictures.h decodes them.
//
// Each thread has its own server for each catalog that is open there. The server closes with the
// catalog.

#include "catalog/ZuCatalogService.h"
#include "media/DecodedPictures.h"
#include "media/RenditionFiles.h"

namespace talvo {

class HxZuRenditionServer final : public Closeable {
 public:
  static HxZuRenditionServer& of(Catalog& catalog);

  using Picture = Behavior<std::optional<Ref<LkImage>>, std::optional<std::string>>;

  struct ThumbnailOptions {
    /// Whether to load the thumbnail in double resolution, too.
    bool want2x = true;
    /// The thumbnail's key in the data cache, if the screen knows it. The picture then appears
    /// without waiting for a lookup.
    std::string md5Hint = {};
    /// Nothing is loaded before this is true. Ignored if there is an `md5Hint`.
    std::optional<Behavior<bool>> readiness = {};
    /// The thumbnail in double resolution isn't loaded before this is true.
    std::optional<Behavior<bool>> scrollingReadiness = {};
  };
  Picture thumbnailB(std::string_view photoId, const ThumbnailOptions& options);
  Picture thumbnailB(std::string_view photoId) { return thumbnailB(photoId, {}); }

  enum class PreviewSize : uint8_t { small, full };
  struct PreviewOptions {
    PreviewSize size = PreviewSize::full;
    /// Whether to show nothing, rather than a thumbnail, until the preview is loaded.
    bool isSingle = false;
    /// Nothing is loaded before this is true.
    std::optional<Behavior<bool>> readiness = {};
  };
  Picture previewB(std::string_view photoId, const PreviewOptions& options);
  Picture previewB(std::string_view photoId) { return previewB(photoId, {}); }

  /// Returns a rendition as a JPEG file; see RenditionFiles::encodedRenditionP.
  Promise<std::optional<Ref<DataBlob>>> encodedRenditionP(std::string_view photoId,
                                                          const AssetPicture& rendition,
                                                          bool asStored = false) {
    return files_->encodedRenditionP(std::string(photoId), &rendition, asStored);
  }
  Promise<std::optional<Ref<DataBlob>>> encodedPreviewP(std::string_view photoId,
                                                        bool asStored = false) {
    return encodedRenditionP(photoId, AssetPicture::kPreview, asStored);
  }
  /// Downloads the renditions that this device doesn't have. Call this before the photo is copied,
  /// because the copy gets its renditions from this device. Fails if there is no thumbnail: the
  /// copy wouldn't be visible at first.
  Promise<void> prepareForCopyP(const std::string& photoId) {
    return files_->prepareForCopyP(photoId);
  }

  // Memory. When the app goes to the background or the device runs out of memory, the server
  // releases all pictures that no screen shows.

  void flushPreviewCache() { decoded_->flushPreviews(); }
  /// Reduces the number of thumbnails in memory while a phone is busy with a large task.
  void setUseMinimalThumbnailCache(bool isMinimal) {
    decoded_->setUseMinimalThumbnailCache(isMinimal);
  }

  /// Records for the diagnostic log when a screen requested the photo: at this time of the
  /// process's monotonic clock, or now.
  void recordRequestStart(const std::string& photoId, std::optional<double> time = {}) {
    timings_->begin(photoId, time);
  }

  std::string_view className() const noexcept override { return "HxZuRenditionServer"; }

  /// Only `of` calls this.
  explicit HxZuRenditionServer(Catalog& catalog);

 private:
  struct Cascade;
  static const Cascade kThumbnails, kSmallPreviews, kPreviews;
  using Gate = std::optional<Behavior<bool>>;

  Picture cascadeB(const Cascade& cascade, const std::string& photoId, const std::string& md5Hint,
                   Gate gate, const Gate& scrollingGate);
  Picture singleB(const PictureKind& kind, const std::string& photoId, const std::string& md5Hint,
                  const Gate& gate = {});
  Picture loadedB(const PictureKind& kind, const std::string& photoId, const std::string& md5Hint);
  Picture deliveredB(const std::string& photoId, const Picture& picture);

  const Ref<Catalog> catalog_;
  const std::shared_ptr<RenditionTimings> timings_ = std::make_shared<RenditionTimings>();
  const Ref<RenditionMd5s> md5s_;
  const Ref<RenditionFiles> files_;
  const Ref<DecodedPictures> decoded_;
  SharedBehaviors<Picture> shown_;  // by photo and by name of the rendition or cascade
};

}  // namespace talvo
