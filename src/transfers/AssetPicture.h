#pragma once

// The pictures of an asset: what this device has of each, and whether the service has it or it has
// still to be sent. Only several fields of the asset's document together tell that, so they are
// read and marked here:
//
//   if (AssetPicture::kPreview.isToBeSent(asset)) ...
//
//   Table overlay;  // for the new look that an edit gives
//   AssetPicture::markLookAsNew(overlay);
//   for (const AssetPicture* picture : AssetPicture::kRenditions) picture->markAsNew(overlay);
//
// Pictures, and their look, are new until the service has the revision that they show.

#include "documents/AssetFields.h"

namespace talvo {

struct AssetPicture {
  const char* name;  ///< under which the device has it
  const char* type;  ///< and the service
  const AssetFields::Rendition& fields;
  const AssetFields::Link& link;

  static const AssetPicture kThumbnail, kThumbnail2x, kPreview;
  static const AssetPicture* const kRenditions[3];  ///< these

  /// Whether the device's own has still to be sent, perhaps again, so that the revision has it.
  bool isToBeSent(const Table& asset, std::optional<std::string_view> revision) const;
  /// The same for the revision that the device's pictures show.
  bool isToBeSent(const Table& asset) const;
  /// Whether the service has the same one, so that the device may let go of its own.
  bool isSent(const Table& asset) const;
  /// Whether the service has one to fetch, perhaps of another revision.
  bool isOnService(const Table& asset) const;
  /// Whether the one that the service has was sent for the revision.
  bool isOfRevision(const Table& asset, std::string_view revision) const;

  bool isNew(const Table& asset) const;
  void markAsNew(Table& overlay) const;
  static bool isLookNew(const Table& asset);
  static void markLookAsNew(Table& overlay);

  // The original.

  /// Whether it is being sent in parts, and the service hasn't joined them yet.
  static bool isOriginalUnderWay(const Table& asset);
  static bool isOriginalToBeSent(const Table& asset);
  static bool isOriginalSent(const Table& asset);
  /// Whether the service has had it, but has lost it: as it says, or as somebody here found out.
  static bool isOriginalLostThere(const Table& asset);

  // The smaller raw file that stands for it.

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
