#pragma once

// Decodes the renditions in a catalog's data cache, and keeps the latest pictures in memory. For
// HxZuRenditionServer.h.

#include "reactive/SharedBehavior.h"
#include "runtime/cache/LkDataCache.h"
#include "transfers/AssetPicture.h"
#include "util/LkMemoryCache.h"

namespace talvo {

/// A rendition, in a size in which the device shows it.
struct PictureKind {
  const char* name;
  const AssetPicture& rendition;
  bool isPreview;
  static const PictureKind kThumbnail, kThumbnail2x, kSmallPreview, kPreview;
};
inline constexpr PictureKind PictureKind::kThumbnail{"thumbnail", AssetPicture::kThumbnail, false};
inline constexpr PictureKind PictureKind::kThumbnail2x{"thumbnail2x", AssetPicture::kThumbnail2x,
                                                       false};
inline constexpr PictureKind PictureKind::kSmallPreview{"smallPreview", AssetPicture::kPreview,
                                                        true};
inline constexpr PictureKind PictureKind::kPreview{"preview", AssetPicture::kPreview, true};

class DecodedPictures final : public Object {
 public:
  explicit DecodedPictures(const Ref<LkDataCache>& cache);
  std::string_view className() const noexcept override { return "DecodedPictures"; }

  /// Returns the picture that the data cache has under this MD5, once it's decoded. If the data
  /// cache has lost the picture, the second value is "cache miss".
  using Picture = Behavior<std::optional<Ref<LkImage>>, std::optional<std::string>>;
  Picture pictureB(const PictureKind& kind, const std::string& md5);

  /// Releases all pictures that no screen shows.
  void flush();
  /// Releases the previews that no screen shows.
  void flushPreviews();
  /// Reduces the number of thumbnails in memory while a phone is busy with a large task.
  void setUseMinimalThumbnailCache(bool isMinimal);

 private:
  LkMemoryCache& memoryOf(const PictureKind& kind) {
    return kind.isPreview ? previews_ : thumbnails_;
  }

  const Ref<LkDataCache> cache_;
  LkMemoryCache thumbnails_;
  LkMemoryCache previews_;
  SharedBehaviors<Picture> decoded_;  // by kind and MD5
};

}  // namespace talvo
