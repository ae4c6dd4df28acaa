#pragma once

// How a user wants a photo to look. A photo's file never changes: whoever shows or exports the
// photo applies these settings to its pixels.
//
// Documents keep them in the record `develop`: the way the user has turned the photo, and XMP with
// properties of our own. Other members' programs may know further ones.

#include "core/Table.h"
#include "images/Picture.h"

namespace talvo {

struct DevelopSettings {
  /// On top of how the camera was held; see Bitmap::turned.
  int userOrientation = 1;
  /// What is left of the turned picture, in parts of its sides.
  struct Crop {
    double left = 0, top = 0, right = 1, bottom = 1;
    bool operator==(const Crop&) const = default;
  } crop = {};
  /// In stops: with 1 the photo gets twice the light.
  double exposure = 0;
  /// From -1 to 1.
  double contrast = 0;

  bool operator==(const DevelopSettings&) const = default;

  /// From a document's `develop` record. Raises an Error for settings that this program doesn't
  /// know: a photo must not pass for edited when it isn't.
  static DevelopSettings of(const Table& develop);
  /// What makes the most of a photo that came out dark or dull.
  static DevelopSettings automatic(const Bitmap& photo);
  /// For `xmpBase` in the `develop` record; empty when there is nothing to change. It doesn't hold
  /// `userOrientation`, which has a field of its own there.
  std::string toXmp() const;

  /// The size of the photo with these settings.
  Size sizeOf(Size photo) const noexcept;
  Bitmap applyTo(Bitmap photo) const;
};

}  // namespace talvo
