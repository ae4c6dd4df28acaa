/*
 * Translates between media types and index numbers with one table, which is searched by name in
 * one direction and by number in the other. A type that isn't listed falls back to the wildcard
 * entry of its main type. The ranges for searches don't come from the table but are chosen by
 * subtype and platform.
 */
#include "transfers/HxZuContentTypes.h"

#include <algorithm>

#include "platform/HxPlatformInfo.h"

namespace talvo::HxZuContentTypes {

namespace {

constexpr int kJpeg = 1001;
constexpr int kPng = 1002;
constexpr std::pair<std::string_view, int> kNumbers[] = {
    {"image/*", 1000},
    {"image/jpeg", kJpeg},
    {"image/png", kPng},
    {"application/octet-stream", 1003},
    {"image/dng", 1004},
    {"image/tiff", 1005},
    {"image/vnd.zorva.pictovane", 1006},
    {"video/*", 2000},
    {"video/mp4", 2001},
    {"video/quicktime", 2002},
    {"video/mpeg", 2003},
};

std::optional<int> numberOf(std::string_view contentType) {
  auto found = std::ranges::find(kNumbers, contentType, &std::pair<std::string_view, int>::first);
  return found == std::end(kNumbers) ? std::nullopt : std::optional(found->second);
}

}  // namespace

std::optional<int> getContentTypeNumberForContentType(std::optional<std::string_view> contentType) {
  if (!contentType) return std::nullopt;
  // Without a ";", find() gives npos and substr() keeps the whole text.
  std::string_view type = contentType->substr(0, contentType->find(';'));
  if (auto number = numberOf(type)) return number;
  // Without a "/", npos + 1 wraps to 0, so "image" is rejected below, as is "image/" with its
  // empty subtype. For "image/foobar" this is 6, and "image/" plus "*" finds 1000.
  size_t subtype = type.find('/') + 1;
  if (subtype == 0 || subtype == type.size()) return std::nullopt;
  return numberOf(std::string(type.substr(0, subtype)) + "*");
}

std::optional<std::string_view> contentTypeForContentTypeNumber(int number, bool omitJpeg) {
  if (omitJpeg && number == kJpeg) return std::nullopt;
  auto found = std::ranges::find(kNumbers, number, &std::pair<std::string_view, int>::second);
  return found == std::end(kNumbers) ? std::nullopt : std::optional(found->first);
}

Range getContentTypeNumberRangeForSubType(std::optional<std::string_view> subtype) {
  constexpr Range kImages{1000, 1999};
  const bool tellsImagesApart = HxPlatformInfo::current().isMaelstra;
  if (subtype == "video") return {2000, 2999};
  if (!subtype || subtype == "image") return kImages;
  if (subtype == "jpeg") return tellsImagesApart ? Range{kJpeg, kJpeg} : kImages;
  if (subtype == "png" && tellsImagesApart) return {kPng, kPng};
  throw Error("Unknown subtype: " + std::string(*subtype));
}

}  // namespace talvo::HxZuContentTypes
