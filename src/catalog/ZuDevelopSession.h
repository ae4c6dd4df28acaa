#pragma once

// Editing one photo. A session gives the photo's settings to the editor, and saves what comes of
// them:
//
//   auto session = make<ZuDevelopSession>(*catalog, photoId);
//   session->developSettingsP()->...
//   session->saveAndCloseP({.xmpBase = base, .xmpLook = look, .userOrientation = 1, ...});
//
// If another device has changed the settings meanwhile, the new ones are kept, and the photo has a
// conflict that the user resolves (ZuCatConflicts.h).

#include "catalog/ZuCatalogService.h"

namespace talvo {

class ZuDevelopSession final : public Closeable {
 public:
  ZuDevelopSession(Catalog& catalog, std::string_view photoId);

  /// A record of the texts `xmpBase`, `xmpLook` and `xmpSingleBlock`, where the service gave the
  /// settings as one, and the number `userOrientation`, if the photo has one.
  const Promise<Table>& developSettingsP() const noexcept { return settings_; }

  // One of these ends the session. Its owner closes it.

  Running<void> cancelP();

  struct NewSettings {
    std::string xmpBase;
    std::string xmpLook;
    double userOrientation;
    // The edited photo as JPEG files.
    Ref<DataBlob> preview;
    Ref<DataBlob> thumbnail;
    Ref<DataBlob> highDpiThumbnail;
    std::optional<double> croppedWidth = {};
    std::optional<double> croppedHeight = {};
    /// The renditions are smaller than wanted, because the source was: the service is to make these
    /// from the original.
    struct Wanted {
      double thumbnailWidth;
      double thumbnailHeight;
      double previewWidth;
      double previewHeight;
    };
    std::optional<Wanted> negativeIsInadequate = {};
  };
  /// Raises an Error when a rendition is missing.
  Running<void> saveAndCloseP(const NewSettings& settings);

  /// Adds to what the diagnostic log tells of the session.
  void logDevelopSessionInfo(const Table& info);

  /// Whether a photo is so large that the editor should work on a proxy (ZuCatProxies.h).
  static Promise<bool> wantsProxyP(Catalog& catalog, std::string_view photoId);

  std::string_view className() const noexcept override { return "ZuDevelopSession"; }

 private:
  /// The edit, once the renditions that it names are there.
  Promise<void> saveP(AnyPromise renditions, Table save);

  const Ref<Catalog> catalog_;
  const std::string photoId_;
  const Table story_;  // for the diagnostic log
  const Promise<Table> settings_;
};

}  // namespace talvo
