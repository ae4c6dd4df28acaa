#pragma once

// The pictures of a catalog's photos, for the screens:
//
//   HxZuRenditionServer& pictures = HxZuRenditionServer::of(*catalog);
//   Behavior cell = pictures.thumbnailB(photoId);
//   cell->onDataB([](std::optional<Ref<LkImage>> picture) { ... });
//   cell->close();
//
// A behaviour holds the best picture that is at hand: nothing at first, then a small one perhaps,
// until the one that was asked for is there. Behind the picture stands the name of its rendition.
// What this device doesn't have is fetched by RenditionFiles.h.
//
// All who want the same photo share one lookup, one download and one decoded picture. Whoever no
// longer shows a photo closes its behaviour: then a download that waits isn't begun.
//
// Each thread has one server for each catalog that is open there; they close together.

#include <deque>

#include "catalog/ZuCatalogService.h"
#include "media/RenditionFiles.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "util/LkMemoryCache.h"

namespace talvo {

class HxZuRenditionServer final : public Closeable {
 public:
  static HxZuRenditionServer& of(Catalog& catalog);

  using Picture = Behavior<std::optional<Ref<LkImage>>, std::optional<std::string>>;

  struct ThumbnailOptions {
    /// For screens with many pixels.
    bool want2x = true;
    /// The data-cache key that the screen knows already, which spares the lookup for a moment.
    std::string md5Hint = {};
    /// Nothing is looked up before this is true. It doesn't count with a hint.
    std::optional<Behavior<bool>> readiness = {};
    /// The better picture waits for this.
    std::optional<Behavior<bool>> scrollingReadiness = {};
  };
  Picture thumbnailB(std::string_view photoId, const ThumbnailOptions& options);
  Picture thumbnailB(std::string_view photoId) { return thumbnailB(photoId, {}); }

  enum class PreviewSize : uint8_t { small, full };
  struct PreviewOptions {
    PreviewSize size = PreviewSize::full;
    /// No thumbnail in its place.
    bool isSingle = false;
    std::optional<Behavior<bool>> readiness = {};
  };
  Picture previewB(std::string_view photoId, const PreviewOptions& options);
  Picture previewB(std::string_view photoId) { return previewB(photoId, {}); }

  /// The JPEG itself; see RenditionFiles.h.
  Promise<std::optional<Ref<DataBlob>>> encodedRenditionP(std::string_view photoId,
                                                          const AssetPicture& rendition,
                                                          bool asStored = false) {
    return files_->encodedRenditionP(std::string(photoId), &rendition, asStored);
  }
  Promise<std::optional<Ref<DataBlob>>> encodedPreviewP(std::string_view photoId,
                                                        bool asStored = false) {
    return encodedRenditionP(photoId, AssetPicture::kPreview, asStored);
  }
  /// Fetches what this device lacks, before the photo is copied: a copy has its renditions from
  /// here alone. Fails when there is no thumbnail, since nobody would ever see the copy.
  Promise<void> prepareForCopyP(const std::string& photoId) {
    return files_->prepareForCopyP(photoId);
  }

  // Memory. It lets go of all pictures that nobody shows when the app goes to the background, and
  // when the device runs short.

  void flushPreviewCache();
  /// For a phone that is busy with something large.
  void setUseMinimalThumbnailCache(bool isMinimal);

  /// For the diagnostic log: a screen has begun to show the photo.
  void noteRequestStart(const std::string& photoId, std::optional<double> time = {}) {
    timings_->begin(photoId, time);
  }

  std::string_view className() const noexcept override { return "HxZuRenditionServer"; }

  /// For `of`.
  explicit HxZuRenditionServer(Catalog& catalog);

 private:
  struct Kind;
  struct Cascade;
  static const Kind kThumbnailKind, kThumbnail2xKind, kSmallPreviewKind, kPreviewKind;
  static const Cascade kThumbnails, kSmallPreviews, kPreviews;
  using Gate = std::optional<Behavior<bool>>;
  using Cache = WeakRegistry<std::string, BehaviorNode>;

  Picture cascadeB(const Cascade& cascade, const std::string& photoId, const std::string& md5Hint,
                   Gate gate, const Gate& scrollingGate);
  Picture singleB(const Kind& kind, const std::string& photoId, const std::string& md5Hint,
                  const Gate& gate = {});
  AnyBehavior lookedUpB(const Kind& kind, const std::string& photoId, const std::string& md5Hint);
  AnyBehavior decodedB(const Kind& kind, const std::string& md5);
  Behavior<Value> md5B(const AssetPicture& rendition, const std::string& photoId,
                       const std::string& hint);
  Behavior<Value> knownMd5B(const AssetPicture& rendition, const std::string& photoId);
  Picture deliveredB(const std::string& photoId, const AnyBehavior& picture);
  LkMemoryCache& memoryOf(const Kind& kind);
  void letGoOfPictures();

  Table noteRecentPreview(const Kind& kind, const std::string& photoId, const std::string& hint);
  void noteKnownMd5(const std::string& photoId, const Value& md5);
  LogSection logSection();

  const Ref<Catalog> catalog_;
  const Ref<LkDataCache> cache_;
  const std::shared_ptr<RenditionTimings> timings_ = std::make_shared<RenditionTimings>();
  const Ref<RenditionFiles> files_;
  LkMemoryCache thumbnails_;
  LkMemoryCache previews_;
  Cache shown_;    // by rendition or cascade and photo
  Cache md5s_;     // by rendition and photo
  Cache decoded_;  // by rendition and MD5
  std::vector<Event> notices_;
  std::deque<Table> recentPreviews_;
};

}  // namespace talvo
