#pragma once

// The smaller pictures of an asset: who has them, this device or the service.
//
// What a picture shows is the asset's *look*: the result of its develop settings. When somebody
// edits the look on a device, that device makes the pictures. It sends a new revision of the asset,
// and then the pictures, which all others download. `state` says how far this is:
//
//   edited here ──▶ toBeSent ──▶ sent ◀── toBeFetched ◀── awaited ◀── edited on another device
//
// This follows from several fields of the asset's document, so they are only read and written here:
//
//   if (AssetPicture::kPreview.state(asset) == AssetPicture::State::toBeSent) ...
//
//   Table overlay;  // for an edit of the look
//   AssetPicture::markLookAsNew(overlay);
//   for (const AssetPicture* picture : AssetPicture::kRenditions) picture->markAsNew(overlay);
//
// A look, or a picture, is *new* until this device has sent a revision with it.

#include "documents/AssetFields.h"

namespace talvo {

struct AssetPicture {
  const char* name;  ///< the device's name for it
  const char* type;  ///< the service's name for it
  const AssetFields::Rendition& fields;
  const AssetFields::Link& link;

  static const AssetPicture kThumbnail, kThumbnail2x, kPreview;
  static const AssetPicture* const kRenditions[3];  ///< all three

  enum class State : uint8_t {
    toBeSent,     ///< this device has the picture, and has to send it, perhaps again
    sent,         ///< this device and the service have the picture
    toBeFetched,  ///< only the service has it; this device has none, or one of an earlier look
    awaited,      ///< neither has it yet: another device has still to send it
    /// Only the service has it. This device has one of a look that was chosen here and never sent,
    /// since another device's look has replaced it. That picture isn't deleted to make room, but
    /// replaced when the service's is downloaded.
    overtaken,
  };
  /// Returns where the picture of the asset's present look is.
  State state(const Table& asset) const;
  /// Returns where the picture would be if this revision had the asset's present look.
  State state(const Table& asset, std::optional<std::string_view> revision) const;
  /// Returns whether this device has the picture of the asset's present look. It has one of an
  /// earlier look, for example, while another device has sent a new look but not yet its pictures.
  bool isUpToDate(const Table& asset) const;
  /// Returns whether this device may delete its own picture to make room: whether the state is
  /// `sent` or `toBeFetched`.
  bool isReplaceable(const Table& asset) const;
  /// Returns whether the service has any picture, perhaps of an earlier look.
  bool isOnService(const Table& asset) const;
  /// Returns whether the service's picture was sent for this revision.
  bool isOfRevision(const Table& asset, std::string_view revision) const;

  bool isNew(const Table& asset) const;
  void markAsNew(Table& overlay) const;
  /// Marks a new picture that doesn't exist yet. It is treated like one that the device has lost:
  /// when a screen shows the asset, or when the asset is sent, the picture is made from the
  /// original.
  void markAsUnmade(Table& overlay) const;
  /// Marks a picture that this device neither has nor can make, so that the service makes it.
  void markAsMissing(Table& overlay, const Table& asset, std::string_view revision) const;
  /// Returns whether the service has to be asked to make the picture of the present look. Before it
  /// has the original, it has nothing to make the picture from.
  bool isToBeRequested(const Table& asset) const;
  static bool isLookNew(const Table& asset);
  static void markLookAsNew(Table& overlay);

  // The original.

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
