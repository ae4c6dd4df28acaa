#pragma once

// Finds the MD5 under which a catalog's data cache stores a photo's rendition. For
// HxZuRenditionServer.h.

#include "catalog/ZuCatalogService.h"
#include "media/RenditionTimings.h"
#include "reactive/SharedBehavior.h"
#include "transfers/AssetPicture.h"

namespace talvo {

class RenditionMd5s final : public Object {
 public:
  RenditionMd5s(Catalog& catalog, std::shared_ptr<RenditionTimings> timings)
      : catalog_(&catalog), timings_(std::move(timings)) {}
  std::string_view className() const noexcept override { return "RenditionMd5s"; }

  using Md5 = std::optional<std::string>;
  /// Returns the MD5 that the photo's document contains. Until the document has been read, this is
  /// the MD5 in the index. If there is neither, it's the one of the latest download, or else
  /// `hint`. With a `hint`, the document is read only after half a second.
  Behavior<Md5> md5B(const AssetPicture& rendition, const std::string& photoId,
                     const std::string& hint);
  /// Call this after a download, since it takes a moment until the document contains the MD5. If it
  /// contains an older one, screens show the older picture until then.
  void setDownloaded(const AssetPicture& rendition, const std::string& photoId,
                     const std::string& md5);

 private:
  Behavior<Md5> storedB(const AssetPicture& rendition, const std::string& photoId);
  Behavior<Rows> indexedB(const std::string& photoId);

  const Ref<Catalog> catalog_;
  const std::shared_ptr<RenditionTimings> timings_;
  SharedBehaviors<Behavior<Md5>> md5s_;                 // by rendition and photo
  SharedBehaviors<Behavior<Rows>> indexed_;             // by photo
  WeakRegistry<std::string, VariableNode> downloaded_;  // by rendition and photo
};

}  // namespace talvo
