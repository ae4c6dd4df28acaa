#pragma once

// How a user wants a photo to look. A photo's file never changes: whoever shows or exports the
// photo applies these settings to its pixels.
//
// Documents store the settings in the record `develop`: how the user has turned the photo, and XMP
// with properties of our own. Other members' programs may add properties that this program doesn't
// know.

#include "core/Table.h"
#include "images/Picture.h"

namespace talvo {

struct DevelopSettings {
  /// How the user has turned the photo, in addition to the camera's orientation; see
  /// Bitmap::turned.
  int userOrientation = 1;
  /// The part of the turned photo that remains, as fractions of its width and height.
  struct Crop {
    double left = 0, top = 0, right = 1, bottom = 1;
    bool operator==(const Crop&) const = default;
  } crop = {};
  /// The change of brightness, in stops: 1 gives the photo twice the light.
  double exposure = 0;
  /// The change of contrast, from -1 to 1.
  double contrast = 0;

  bool operator==(const DevelopSettings&) const = default;

  /// Reads a document's `develop` record. Raises an Error for settings that this program doesn't
  /// know. Otherwise the photo would be shown without some of its edits.
  static DevelopSettings of(const Table& develop);
  /// Returns settings that improve a photo that came out dark or dull. For any other photo, returns
  /// the defaults.
  static DevelopSettings automatic(const Bitmap& photo);
  /// Returns the text for the field `xmpBase` of the `develop` record. It has all settings except
  /// `userOrientation`, which has its own field in the record. Returns an empty text if all these
  /// settings have their default values.
  std::string toXmp() const;

  /// Turns the photo by a quarter to the right. The same part of it remains.
  void turnRight() noexcept;

  /// Returns the size of a photo after these settings are applied to it.
  Size sizeOf(Size photo) const noexcept;
  Bitmap applyTo(Bitmap photo) const;
};

}  // namespace talvo
