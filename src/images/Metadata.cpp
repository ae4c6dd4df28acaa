#include "images/Metadata.h"

#include <algorithm>
#include <exiv2/exiv2.hpp>
#include <mutex>

#include "core/Error.h"
#include "util/LkStringUtils.h"

namespace talvo::Metadata {

namespace {

constexpr const char* kNamespace = "http://ns.talvo.example/develop/1.0/";
constexpr const char* kPrefix = "talvo";

const Exiv2::byte* bytesOf(std::string_view text) {
  return reinterpret_cast<const Exiv2::byte*>(text.data());
}

/// Prepares Exiv2 at the first call. Exiv2 has a single XMP parser for the whole process, and needs
/// a mutex for it.
void prepareLibrary() {
  static std::mutex mutex;
  static std::once_flag isPrepared;
  std::call_once(isPrepared, [] {
    Exiv2::LogMsg::setLevel(Exiv2::LogMsg::mute);
    Exiv2::XmpParser::initialize(
        [](void* lock, bool locks) {
          auto& held = *static_cast<std::mutex*>(lock);
          if (locks) {
            held.lock();
          } else {
            held.unlock();
          }
        },
        &mutex);
    Exiv2::XmpProperties::registerNs(kNamespace, kPrefix);
  });
}

/// Runs `work` and ignores its exceptions. Exiv2 raises one for the first malformed entry.
template <class F>
void attempt(F work) {
  try {
    work();
  } catch (const std::exception&) {
  }
}

struct Data {
  Exiv2::ExifData exif;
  Exiv2::IptcData iptc;
  Exiv2::XmpData xmp;
};

Data load(std::string_view file, const PictureFacts& picture) {
  prepareLibrary();
  Data data;
  if (!picture.exif.empty())
    attempt([&] {
      Exiv2::ExifParser::decode(data.exif, bytesOf(picture.exif),
                                static_cast<uint32_t>(picture.exif.size()));
    });
  if (!picture.xmp.empty()) attempt([&] { Exiv2::XmpParser::decode(data.xmp, picture.xmp); });
  if (!picture.exif.empty() || !picture.xmp.empty()) return data;
  attempt([&] {
    auto image = Exiv2::ImageFactory::open(bytesOf(file), static_cast<long>(file.size()));
    attempt([&] { image->readMetadata(); });
    data = {image->exifData(), image->iptcData(), image->xmpData()};
  });
  return data;
}

/// Returns the text of an entry, or std::nullopt if the entry is missing or empty.
template <class Entries, class Key>
std::optional<std::string> textOf(const Entries& entries, const char* name) {
  auto found = entries.findKey(Key(name));
  if (found == entries.end()) return std::nullopt;
  std::string text = found->toString();
  text.erase(std::min(text.find('\0'), text.size()));
  if (text.empty()) return std::nullopt;
  return text;
}
std::optional<std::string> exifText(const Data& data, const char* name) {
  return textOf<Exiv2::ExifData, Exiv2::ExifKey>(data.exif, name);
}

// EXIF stores "2013:05:06 12:34:56" and the fraction of the second in two entries.
constexpr size_t kToTheSecond = 19;
constexpr const char* kTaken = "Exif.Photo.DateTimeOriginal";
constexpr const char* kFraction = "Exif.Photo.SubSecTimeOriginal";
std::string digitsAt(const std::string& text, size_t position) {
  const size_t end = text.find_first_not_of("0123456789", position);
  return position < text.size() ? text.substr(position, end - position) : "";
}

int exifNumber(const Data& data, const char* name, int otherwise) {
  auto found = data.exif.findKey(Exiv2::ExifKey(name));
  return found != data.exif.end() && found->count() > 0 ? static_cast<int>(found->toLong())
                                                        : otherwise;
}

/// IPTC texts seldom declare their encoding. If a text isn't UTF-8, it's read as Windows-1252.
std::string toUtf8(std::string text) {
  if (LkStringUtils::isUtf8(text)) return text;
  // The characters of Windows-1252 from 0x80 on, where Latin-1 has none.
  constexpr const char* kOfWindows[] = {"€",      "\u0081", "‚", "ƒ", "„", "…",      "†", "‡",
                                        "ˆ",      "‰",      "Š", "‹", "Œ", "\u008d", "Ž", "\u008f",
                                        "\u0090", "‘",      "’", "“", "”", "•",      "–", "—",
                                        "˜",      "™",      "š", "›", "œ", "\u009d", "ž", "Ÿ"};
  std::string result;
  for (char c : text) {
    auto byte = static_cast<unsigned char>(c);
    if (byte < 0x80) {
      result += c;
    } else if (byte < 0xa0) {
      result += kOfWindows[byte - 0x80];
    } else {
      result += static_cast<char>(0xc0 | byte >> 6);
      result += static_cast<char>(0x80 | (byte & 0x3f));
    }
  }
  return result;
}

constexpr const char* kKeywordsInIptc = "Iptc.Application2.Keywords";
constexpr const char* kKeywordsInXmp = "Xmp.dc.subject";
constexpr const char* kDescriptionInIptc = "Iptc.Application2.Caption";
constexpr const char* kDescriptionInXmp = "Xmp.dc.description";
std::optional<std::string> descriptionIn(const Data& data) {
  std::optional<std::string> description;
  attempt([&] {
    auto found = data.iptc.findKey(Exiv2::IptcKey(kDescriptionInIptc));
    if (found != data.iptc.end()) description = toUtf8(found->toString());
  });
  if (description) return description;
  attempt([&] {
    auto found = data.xmp.findKey(Exiv2::XmpKey(kDescriptionInXmp));
    if (found != data.xmp.end()) description = found->toString(0);
  });
  return description;
}

}  // namespace

Facts read(std::string_view file, const PictureFacts& picture) {
  const Data data = load(file, picture);
  Facts facts;
  attempt([&] { facts.orientation = exifNumber(data, "Exif.Image.Orientation", 1); });
  if (facts.orientation < 1 || facts.orientation > 8) facts.orientation = 1;
  attempt([&] {
    facts.hasColorsOfCameras = exifNumber(data, "Exif.Photo.ColorSpace", 1) != 1 &&
                               exifText(data, "Exif.Iop.InteroperabilityIndex") == "R03";
  });
  for (const char* name : {kTaken, "Exif.Image.DateTimeOriginal"})
    if (!facts.dateTimeOriginal) attempt([&] { facts.dateTimeOriginal = exifText(data, name); });
  // The fraction of the second keeps the photos of a burst in their order.
  attempt([&] {
    const std::string fraction = digitsAt(exifText(data, kFraction).value_or(""), 0);
    if (!fraction.empty() && facts.dateTimeOriginal &&
        facts.dateTimeOriginal->size() == kToTheSecond)
      *facts.dateTimeOriginal += "." + fraction;
  });
  attempt([&] {
    for (const Exiv2::Iptcdatum& entry : data.iptc)
      if (entry.key() == kKeywordsInIptc) facts.keywords.push_back(toUtf8(entry.toString()));
  });
  if (facts.keywords.empty())
    attempt([&] {
      auto subject = data.xmp.findKey(Exiv2::XmpKey(kKeywordsInXmp));
      if (subject == data.xmp.end()) return;
      for (long i = 0; i < subject->count(); i++) facts.keywords.push_back(subject->toString(i));
    });
  facts.description = descriptionIn(data);
  return facts;
}

namespace {

/// How, when and where a photo was taken, and whose it is. A JPEG that is made from a file gets
/// only these of its entries, or those whose names begin like this. Others may contain a small
/// picture of the file's own pixels, the texts of hidden layers, or the names of people who were
/// cropped out.
constexpr std::string_view kKept[] = {"Exif.GPSInfo.",
                                      "Exif.Image.Artist",
                                      "Exif.Image.Copyright",
                                      "Exif.Image.Make",
                                      "Exif.Image.Model",
                                      "Exif.Photo.ApertureValue",
                                      "Exif.Photo.DateTimeOriginal",
                                      "Exif.Photo.Exposure",
                                      "Exif.Photo.FNumber",
                                      "Exif.Photo.Flash",
                                      "Exif.Photo.FocalLength",
                                      "Exif.Photo.ISOSpeed",
                                      "Exif.Photo.Lens",
                                      "Exif.Photo.MeteringMode",
                                      "Exif.Photo.OffsetTimeOriginal",
                                      "Exif.Photo.ShutterSpeedValue",
                                      "Exif.Photo.SubSecTimeOriginal",
                                      "Exif.Photo.WhiteBalance",
                                      "Iptc.Application2.Byline",
                                      "Iptc.Application2.City",
                                      "Iptc.Application2.Copyright",
                                      "Iptc.Application2.CountryName",
                                      "Iptc.Application2.ProvinceState",
                                      "Xmp.dc.creator",
                                      "Xmp.dc.rights",
                                      "Xmp.photoshop.City",
                                      "Xmp.photoshop.Country",
                                      "Xmp.photoshop.State",
                                      "Xmp.xmpRights."};

/// Removes all other entries. Keywords often name who is in the picture, so they stay only if
/// `isWhole`.
void removeOthers(auto& entries, bool isWhole) {
  auto isKept = [&](const auto& entry) {
    const std::string key = entry.key();
    return (isWhole && (key == kKeywordsInIptc || key == kKeywordsInXmp)) ||
           std::ranges::any_of(kKept, [&](auto each) { return key.starts_with(each); });
  };
  for (auto entry = entries.begin(); entry != entries.end();)
    entry = isKept(*entry) ? std::next(entry) : entries.erase(entry);
}

void change(Data& data, const Changes& changes) {
  if (changes.captureDate && changes.captureDate->size() >= kToTheSecond &&
      !changes.captureDate->starts_with("0000")) {
    std::string date = changes.captureDate->substr(0, kToTheSecond);
    date[4] = date[7] = ':';
    date[10] = ' ';
    if (exifText(data, kTaken) != date) {
      // The old entries are erased first: they would keep their type, which may be a wrong one. The
      // camera's time zone may be what was wrong.
      for (const char* name : {kTaken, kFraction, "Exif.Photo.OffsetTimeOriginal"})
        if (auto found = data.exif.findKey(Exiv2::ExifKey(name)); found != data.exif.end())
          data.exif.erase(found);
      data.exif[kTaken] = date;
      if (changes.captureDate->substr(kToTheSecond).starts_with('.'))
        data.exif[kFraction] = digitsAt(*changes.captureDate, kToTheSecond + 1);
    }
  }
  if (changes.description) {
    data.iptc[kDescriptionInIptc] = *changes.description;
    data.xmp[kDescriptionInXmp] = *changes.description;
  }
  // All IPTC texts have the same character set.
  for (Exiv2::Iptcdatum& entry : data.iptc)
    if (entry.typeId() == Exiv2::string) entry.setValue(toUtf8(entry.toString()));
  if (!data.iptc.empty()) data.iptc["Iptc.Envelope.CharacterSet"] = std::string("\033%G");
}

std::string write(const std::string& jpeg, const Data& data) {
  auto image = Exiv2::ImageFactory::open(bytesOf(jpeg), static_cast<long>(jpeg.size()));
  image->setExifData(data.exif);
  image->setIptcData(data.iptc);
  image->setXmpData(data.xmp);
  image->writeMetadata();
  Exiv2::BasicIo& file = image->io();
  file.open();
  std::string result(file.size(), '\0');
  result.resize(static_cast<size_t>(
      file.read(reinterpret_cast<Exiv2::byte*>(result.data()), static_cast<long>(result.size()))));
  return result;
}

}  // namespace

std::string addTo(const std::string& jpeg, std::string_view source, const PictureFacts& picture,
                  const Changes& changes) {
  std::string result;
  auto writeWith = [&](Data data) {
    if (result.empty())
      attempt([&] {
        change(data, changes);
        result = write(jpeg, data);
      });
  };
  attempt([&] {
    Data data = load(source, picture);
    const Size before = picture.size, now = kJpegCodec.readFacts(jpeg).size;
    const bool isWhole = now == before || now == before.turned(6);
    removeOthers(data.exif, isWhole);
    removeOthers(data.iptc, isWhole);
    removeOthers(data.xmp, isWhole);
    writeWith(data);
  });
  // Some metadata can be read but not written again. Then the photo only gets the changes.
  writeWith({});
  return result.empty() ? jpeg : result;
}

Properties readXmp(std::string_view xmp) {
  prepareLibrary();
  Exiv2::XmpData data;
  if (Exiv2::XmpParser::decode(data, std::string(xmp)) != 0) throw Error("The text is no XMP");
  Properties properties;
  for (const Exiv2::Xmpdatum& entry : data)
    properties[entry.groupName() + ":" + entry.tagName()] = entry.toString();
  return properties;
}

std::string writeXmp(const Properties& properties) {
  prepareLibrary();
  Exiv2::XmpData data;
  for (const auto& [name, value] : properties) {
    std::string key = "Xmp." + name;
    key[key.find(':')] = '.';
    data[key] = value;
  }
  std::string xmp;
  Exiv2::XmpParser::encode(
      xmp, data, Exiv2::XmpParser::omitPacketWrapper | Exiv2::XmpParser::useCompactFormat);
  return xmp;
}

}  // namespace talvo::Metadata
