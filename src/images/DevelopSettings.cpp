/*
 * Reads a photo's edits from a document, writes them back as XMP, suggests them for a photo and
 * applies them to its pixels. One table ties each XMP property to its field and range, so `of` and
 * `toXmp` agree on names. Pixels are turned first, then cropped, then changed in tone, because the
 * crop is measured on the turned photo. `sizeOf` follows the same order, and `applyTo` relies on
 * it for the size of its result.
 */
#include "images/DevelopSettings.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

#include "core/Error.h"

namespace talvo {

namespace {

// `of` returns a reference to the field, so the same entry serves for reading and for writing.
// Both limits are themselves allowed.
struct Property {
  std::string_view name;
  double& (*of)(DevelopSettings& settings);
  double least;
  double most;
};

constexpr Property kProperties[] = {
    {"talvo:CropLeft", [](DevelopSettings& s) -> double& { return s.crop.left; }, 0, 1},
    {"talvo:CropTop", [](DevelopSettings& s) -> double& { return s.crop.top; }, 0, 1},
    {"talvo:CropRight", [](DevelopSettings& s) -> double& { return s.crop.right; }, 0, 1},
    {"talvo:CropBottom", [](DevelopSettings& s) -> double& { return s.crop.bottom; }, 0, 1},
    {"talvo:Exposure", [](DevelopSettings& s) -> double& { return s.exposure; }, -5, 5},
    {"talvo:Contrast", [](DevelopSettings& s) -> double& { return s.contrast; }, -1, 1},
};

[[noreturn]] void refuse(const std::string& edit) {
  throw Error("The photo has edits that this program doesn't know: " + edit);
}

// Changes only the properties that the XMP names, so several texts can be read into the same
// settings. The whole text must be a number: "0.5x" is refused.
void readInto(DevelopSettings& settings, std::string_view xmp) {
  for (const auto& [name, text] : Metadata::readXmp(xmp)) {
    auto property = std::ranges::find(kProperties, name, &Property::name);
    double value = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // The name is checked first, since an unknown one has no limits to compare with. The negated
    // range check also refuses NaN, which `from_chars` can parse.
    if (property == std::end(kProperties) || error != std::errc() ||
        end != text.data() + text.size() || !(value >= property->least && value <= property->most))
      refuse(name);
    property->of(settings) = value;
  }
}

// Convert between the amount of light and the value that sRGB stores for it, both from 0 to 1.
double toLight(double written) {
  return written <= 0.04045 ? written / 12.92 : std::pow((written + 0.055) / 1.055, 2.4);
}
double toWritten(double light) {
  return light <= 0.0031308 ? light * 12.92 : 1.055 * std::pow(light, 1 / 2.4) - 0.055;
}

}  // namespace

// Fields with XMP add to the same settings; if two set the same property, the one that comes later
// in the table wins.
DevelopSettings DevelopSettings::of(const Table& develop) {
  DevelopSettings settings;
  for (auto [key, value] : develop) {
    const std::string name = key.toText();
    if (name == "xmpBase" || name == "xmpLook" || name == "TEMP_XMP") {
      if (!value.text().empty()) readInto(settings, value.text());
    } else if (name == "userOrientation") {
      // Clamping comes before the cast, so that large numbers fit an int and `turnRight` finds an
      // entry for the result: 0 becomes 1, and 12 becomes 8.
      settings.userOrientation = static_cast<int>(std::clamp(value.number(), 1.0, 8.0));
    } else if (name != "croppedWidth" && name != "croppedHeight") {  // which follow from the crop
      refuse(name);
    }
  }
  // Checked only now, because the edges arrive one by one and a new left edge may lie beyond a
  // right edge that is yet to be replaced.
  if (settings.crop.left >= settings.crop.right || settings.crop.top >= settings.crop.bottom)
    refuse("a crop that leaves nothing");
  return settings;
}

std::string DevelopSettings::toXmp() const {
  Metadata::Properties properties;
  // A copy is needed because `Property::of` takes settings that can be changed.
  DevelopSettings settings = *this, defaults;
  for (const Property& property : kProperties)
    if (const double value = property.of(settings); value != property.of(defaults))
      properties[std::string(property.name)] = Value(value).toText();
  return properties.empty() ? "" : Metadata::writeXmp(properties);
}

// Counts the pixels by brightness and looks at the range that remains without the darkest and
// brightest 0.5 %, so that a few extreme pixels don't decide.
DevelopSettings DevelopSettings::automatic(const Bitmap& photo) {
  std::array<size_t, 256> counts{};
  size_t total = 0;
  for (int y = 0; y < photo.size().height; y++)
    for (int x = 0; x < photo.size().width; x++) {
      const uint8_t* pixel = photo.row(y) + ptrdiff_t{4} * x;
      // The weights add up to 8, so the index is at most 255: pure green gives 255 * 5 / 8 = 159.
      counts[static_cast<size_t>(pixel[0] * 2 + pixel[1] * 5 + pixel[2]) / 8]++;
      total++;
    }
  // Returns the brightness, from 0 to 1, that is reached once this fraction of the pixels has been
  // counted, the darkest first.
  auto brightness = [&](double part) {
    // For a photo without pixels this stays 0, which leads to the default settings.
    size_t i = 0;
    for (size_t sum = counts[0];
         i < 255 && static_cast<double>(sum) < part * static_cast<double>(total);)
      sum += counts[++i];
    return static_cast<double>(i) / 255;
  };
  // If `light` is 0.8, the exposure becomes log2(0.890 / 0.604) = 0.56, which lifts it to 0.95.
  // The change is at most one stop.
  const double light = brightness(0.995), dark = brightness(0.005);
  auto round = [](double value) { return std::round(value * 100) / 100; };
  DevelopSettings settings;
  // A very dark photo was probably taken at night, and stays dark.
  if (light > 0.2 && light < 0.85)
    settings.exposure = round(std::min(1.0, std::log2(toLight(0.95) / toLight(light))));
  // A range from 0.4 to 0.8 gives a contrast of 0.3. The result stays between 0 and 0.5, within
  // the limits of the property.
  if (light - dark < 0.7 && light - dark > 0.2) settings.contrast = round(0.7 - (light - dark));
  return settings;
}

void DevelopSettings::turnRight() noexcept {
  // Indexed by orientation, from 1 to 8; entry 0 is a filler. Four turns lead back to the start:
  // 1, 6, 3, 8, 1, or mirrored 2, 7, 4, 5, 2.
  constexpr int kNext[] = {0, 6, 7, 8, 5, 2, 3, 4, 1};
  userOrientation = kNext[userOrientation];
  // The bottom edge becomes the left one, and the left edge the top one: {0.25, 0, 0.75, 0.25}
  // becomes {0.75, 0.25, 1, 0.75}.
  crop = {1 - crop.bottom, crop.left, 1 - crop.top, crop.right};
}

Size DevelopSettings::sizeOf(Size photo) const noexcept {
  const Size turned = photo.turned(userOrientation);
  auto side = [](int whole, double from, double to) {
    // Rounds the edges rather than the length, so that crops that share an edge meet exactly. Even
    // the narrowest crop keeps one pixel.
    return std::max(1, static_cast<int>(std::lround(whole * to) - std::lround(whole * from)));
  };
  return {side(turned.width, crop.left, crop.right), side(turned.height, crop.top, crop.bottom)};
}

Bitmap DevelopSettings::applyTo(Bitmap photo) const {
  // Has to come before the turn, since `sizeOf` turns the size itself.
  const Size size = sizeOf(photo.size());
  photo = std::move(photo).turned(userOrientation);
  if (size != photo.size()) {
    auto begin = [](int whole, double from, int length) {
      // If a crop from 0.999 to 1 of 100 pixels is widened to one pixel, its start would round to
      // 100, outside the photo; this makes it 99.
      return std::min(static_cast<int>(std::lround(whole * from)), whole - length);
    };
    photo = photo.cropped(begin(photo.size().width, crop.left, size.width),
                          begin(photo.size().height, crop.top, size.height), size);
  }
  if (exposure == 0 && contrast == 0) return photo;

  std::array<uint8_t, 256> tones;
  for (size_t i = 0; i < tones.size(); i++) {
    // Exposure multiplies light, not stored values, hence the conversion there and back. Light
    // beyond 1 is cut off.
    const double lit =
        toWritten(std::min(1.0, toLight(static_cast<double>(i) / 255) * std::exp2(exposure)));
    // Mixes in an S-shaped curve that keeps 0, 0.5 and 1 in place. A contrast of 1 turns 0.25 into
    // 0.156, and -1 turns it into 0.344. Between these limits the result stays from 0 to 1 and
    // fits a byte.
    const double curved = lit + contrast * (lit * lit * (3 - 2 * lit) - lit);
    tones[i] = static_cast<uint8_t>(std::lround(curved * 255));
  }
  // Each row ends where the next begins, so this needs rows without gaps. The fourth byte of a
  // pixel stays as it is.
  for (int y = 0; y < size.height; y++)
    for (uint8_t* pixel = photo.row(y); pixel < photo.row(y + 1); pixel += 4)
      for (int i = 0; i < 3; i++) pixel[i] = tones[pixel[i]];
  return photo;
}

}  // namespace talvo
