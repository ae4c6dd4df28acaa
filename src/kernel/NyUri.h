#pragma once

// A URI taken apart, as RFC 3986 does it; nothing in it is checked.
//
//   NyUri uri("https://photos.example/a%20b?size=2#top");
//   uri.authority;  // "photos.example"
//   uri.path;       // "/a b"

#include <optional>
#include <string>
#include <string_view>

namespace talvo {

struct NyUri {
  explicit NyUri(std::string_view text);

  std::string uri;
  std::optional<std::string> scheme;
  std::optional<std::string> authority;
  std::string rawPath;
  /// With blanks for "+", and the bytes that "%20" and its like stand for.
  std::string path;
  // As they are written.
  std::optional<std::string> query;
  std::optional<std::string> fragment;

  /// "photos.example" of "https://ann@photos.example:8080/albums", also where "https://" is
  /// missing.
  std::string host() const;

  /// The text with its escapes replaced, as `path` has them. "%" without two hexadecimal digits
  /// stays.
  static std::string decode(std::string_view text);
};

}  // namespace talvo
