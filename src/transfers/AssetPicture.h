#pragma once

// The pictures of an asset: which of them this device has, and whether the service has them or they
// have to be sent. Each of these answers needs several fields of the asset's document, so these
// fields are read and marked only here:
//
//   if (AssetPicture::kPreview.isToBeSent(asset)) ...
//
//   Table overlay;  // for the new look that an edit gives
//   AssetPicture::markLookAsNew(overlay);
//   for (const AssetPicture* picture : AssetPicture::kRenditions) picture->markAsNew(overlay);
//
// The look of an asset is the result of its develop settings. A picture, or a look, is new until
// the service has the revision that it shows.

#include "documents/AssetFields.h"

namespace talvo {

struct Size;

struct AssetPicture {
  const char* name;  ///< the device's name for it
  const char* type;  ///< the service's name for it
  const AssetFields::Rendition& fields;
  const AssetFields::Link& link;

  static const AssetPicture kThumbnail, kThumbnail2x, kPreview;
  static const AssetPicture* const kRenditions[3];  ///< all three

  /// Whether the device's picture has to be sent, perhaps again, so that this revision has it.
  bool isToBeSent(const Table& asset, std::optional<std::string_view> revision) const;
  /// Whether the device's picture has to be sent for the revision that it shows.
  bool isToBeSent(const Table& asset) const;
  /// Whether the service has the same picture, so that the device may delete its own.
  bool isSent(const Table& asset) const;
  /// Whether the service has a picture to fetch, perhaps of another revision.
  bool isOnService(const Table& asset) const;
  /// Whether the picture that the service has was sent for this revision.
  bool isOfRevision(const Table& asset, std::string_view revision) const;

  /// Whether the service has a picture of another look than the device's, or the device has none.
  bool isToBeFetched(const Table& asset) const;

  bool isNew(const Table& asset) const;
  void markAsNew(Table& overlay) const;
  /// Marks a new picture that doesn't exist yet. It is treated like one that the device has lost:
  /// when a screen shows the asset, or when the asset is sent, the picture is made from the
  /// original. If that isn't possible, the service makes it in this size.
  void markAsUnmade(Table& overlay, Size size) const;
  static bool isLookNew(const Table& asset);
  static void markLookAsNew(Table& overlay);

  // The original.

  /// Whether the original is being sent in parts, and the service hasn't joined them yet.
  static bool isOriginalUnderWay(const Table& asset);
  static bool isOriginalToBeSent(const Table& asset);
  static bool isOriginalSent(const Table& asset);
  /// Whether the service once had the asset's original but has lost it, according to the service
  /// itself or to a failed download.
  static bool isOriginalLostThere(const Table& asset);

  // The proxy, a smaller raw file that stands for the original.

  static bool isProxyToBeSent(const Table& asset);
};

inline constexpr AssetPicture AssetPicture::kThumbnail{"thumbnail", "144h", AssetFields::thumbnail,
                                                       AssetFields::thumbnailLink};
inline constexpr AssetPicture AssetPicture::kThumbnail2x{
    "thumbnail2x", "thumbnail2x", AssetFields::thumbnail2x, AssetFields::thumbnail2xLink};
inline constexpr AssetPicture AssetPicture::kPreview{"preview", "1024", AssetFields::preview,
                                                     AssetFields::previewLink};
inline constexpr const AssetPicture* AssetPicture::kRenditions[] = {&kThumbnail, &kThumbnail2x,
                                                                    &kPreview};

}  // namespace talvo
