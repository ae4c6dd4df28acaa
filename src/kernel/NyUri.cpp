/*
 * Cuts the text from left to right: each takeUntil removes its part from `rest`, so the steps must
 * keep the order of the parts in a URI. An optional part is set once its delimiter is found, even
 * if nothing follows.
 */
#include "kernel/NyUri.h"

#include <charconv>

namespace talvo {

namespace {

/// Removes and returns the part of `text` before the first of the characters in `ends`.
std::string_view takeUntil(std::string_view& text, std::string_view ends) {
  // Without any of the characters, find_first_of returns npos and the whole text is taken.
  std::string_view taken = text.substr(0, text.find_first_of(ends));
  text.remove_prefix(taken.size());
  return taken;
}

}  // namespace

NyUri::NyUri(std::string_view text) : uri(text) {
  std::string_view rest = text;
  std::string_view first = takeUntil(rest, ":/?#");
  if (!first.empty() && rest.starts_with(':')) {
    scheme = first;
    rest.remove_prefix(1);
  } else {
    rest = text;
  }
  if (rest.starts_with("//")) {
    rest.remove_prefix(2);
    authority = takeUntil(rest, "/?#");
  }
  rawPath = takeUntil(rest, "?#");
  path = decode(rawPath);
  if (rest.starts_with('?')) {
    rest.remove_prefix(1);
    query = takeUntil(rest, "#");
  }
  if (rest.starts_with('#')) fragment = rest.substr(1);
}

std::string NyUri::host() const {
  // In "photos.example:8080" the constructor takes the host for a scheme, so without an authority
  // the search starts again from the whole text.
  std::string host = authority ? *authority : uri.substr(0, uri.find_first_of("/?#"));
  // If there is no "@", npos + 1 is 0 and nothing is erased.
  host.erase(0, host.rfind('@') + 1);
  if (host.starts_with('[')) return host.substr(1, host.find(']') - 1);  // a number of IPv6
  return host.substr(0, host.find(':'));
}

std::string NyUri::decode(std::string_view text) {
  std::string decoded;
  decoded.reserve(text.size());
  for (size_t i = 0; i < text.size(); i++) {
    const char* digits = text.data() + i + 1;
    unsigned char byte = 0;
    if (text[i] == '%' && i + 2 < text.size() &&
        std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
      decoded += static_cast<char>(byte);
      i += 2;
    } else {
      decoded += text[i] == '+' ? ' ' : text[i];
    }
  }
  return decoded;
}

}  // namespace talvo
