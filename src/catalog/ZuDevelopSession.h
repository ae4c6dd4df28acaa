#pragma once

// Edits one photo. A session gives the photo's settings to the editor, and saves the new settings:
//
//   auto session = make<ZuDevelopSession>(*catalog, photoId);
//   session->developSettingsP()->...
//   session->saveAndCloseP({.xmpBase = base, .xmpLook = look, .userOrientation = 1, ...});
//
// If another device has changed the settings meanwhile, the new settings are saved all the same,
// and the photo has a conflict that the user resolves (ZuCatConflicts.h).

#include "catalog/ZuCatalogService.h"

namespace talvo {

class ZuDevelopSession final : public Closeable {
 public:
  ZuDevelopSession(Catalog& catalog, std::string_view photoId);

  /// The photo's settings: a record of the texts `xmpBase`, `xmpLook` and `xmpSingleBlock` (for
  /// settings that the service sent as one text), and the number `userOrientation`, if the photo
  /// has one.
  const Promise<Table>& developSettingsP() const noexcept { return settings_; }

  // A session ends with either `cancelP` or `saveAndCloseP`. Its owner still has to close it.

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
    /// The sizes of the renditions that the photo needs. Set this if the given renditions are too
    /// small, because the editor had no larger source. The service then makes them from the
    /// original.
    struct Wanted {
      double thumbnailWidth;
      double thumbnailHeight;
      double previewWidth;
      double previewHeight;
    };
    std::optional<Wanted> negativeIsInadequate = {};
  };
  /// Saves the new settings and renditions. Raises an Error if a rendition is missing.
  Running<void> saveAndCloseP(const NewSettings& settings);

  /// Adds fields to the session's record in the diagnostic log.
  void logDevelopSessionInfo(const Table& info);

  /// Whether a photo is so large that the editor should work on a proxy (ZuCatProxies.h).
  static Promise<bool> wantsProxyP(Catalog& catalog, std::string_view photoId);

  std::string_view className() const noexcept override { return "ZuDevelopSession"; }

 private:
  /// Writes the edit as soon as the renditions that it refers to have been saved.
  Promise<void> saveP(AnyPromise renditions, Table save);

  const Ref<Catalog> catalog_;
  const std::string photoId_;
  const Table record_;  // for the diagnostic log
  const Promise<Table> settings_;
};

}  // namespace talvo
