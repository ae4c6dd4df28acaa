#pragma once

#include <optional>
#include <string>

#include "core/PlainValues.h"

namespace talvo {

/// A photo or video to import: a file, its bytes, or an asset of the device's photo library.
struct ImportItem {
  std::string filePath = {};  ///< with `originalData`, this gives only the photo's name
  std::string assetUrl = {};
  Ref<DataBlob> originalData = {};
  /// The file in which CameraShots.h keeps the bytes until the catalog has them.
  std::string keptPath = {};

  /// When the photo was taken, if the app's own camera took it.
  std::optional<double> inAppCameraTime = {};
  bool isAutoImported = false;
  bool wantsAutoCorrect = false;
  std::string albumId = {};    ///< the album to which the photo is added, if any
  std::string eventName = {};  ///< the user's name for the event
  /// The preference in which the new asset's id is stored, if any.
  std::string prefToSetForAssetAdd = {};

  /// Returns the file's path or, if there is none, the asset's URL.
  const std::string& source() const noexcept { return filePath.empty() ? assetUrl : filePath; }
};

}  // namespace talvo
