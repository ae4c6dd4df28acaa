#pragma once

#include <optional>
#include <string>

#include "core/PlainValues.h"

namespace talvo {

/// A photo or video that is to come into a catalog: a file, the bytes of one, or an asset of the
/// device's photo library.
struct ImportItem {
  std::string filePath = {};
  std::string assetUrl = {};
  Ref<DataBlob> originalData = {};
  /// Where the bytes are kept (CameraShots.h) until the catalog has them.
  std::string keptPath = {};

  /// When the app's own camera took it.
  std::optional<double> inAppCameraTime = {};
  bool isAutoImported = false;
  bool wantsAutoCorrect = false;
  std::string albumId = {};    ///< the album into which it goes, too
  std::string eventName = {};  ///< what the user calls the occasion
  /// The preference that gets the new asset's id.
  std::string prefToSetForAssetAdd = {};

  /// Where it came from: the file's path, or else its URL.
  const std::string& source() const noexcept { return filePath.empty() ? assetUrl : filePath; }
};

}  // namespace talvo
