#pragma once

// Splits a URI into its parts, as defined in RFC 3986. It doesn't check whether they are valid.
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
  /// The decoded `rawPath`; see `decode`.
  std::string path;
  // These aren't decoded.
  std::optional<std::string> query;
  std::optional<std::string> fragment;

  /// Returns "photos.example" for "https://ann@photos.example:8080/albums". Also works if
  /// "https://" is missing.
  std::string host() const;

  /// Replaces escapes such as "%20" with the bytes that they stand for, and "+" with a space. A "%"
  /// without two hexadecimal digits stays.
  static std::string decode(std::string_view text);
};

}  // namespace talvo
