/*
 * Looks up headers by name without regard to case, and reduces addresses to origins that can be
 * compared as plain texts.
 */
#include "platform/HttpMessages.h"

#include <strings.h>

#include <algorithm>

namespace talvo {

namespace {

bool isSameName(std::string_view a, std::string_view b) {
  return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace

// The pointer leads into `headers_`, so rely on it only until headers are added or removed.
const std::string* HttpHeaders::find(std::string_view name) const noexcept {
  auto found = std::ranges::find_if(
      headers_, [name](const auto& header) { return isSameName(header.first, name); });
  return found == headers_.end() ? nullptr : &found->second;
}

std::string_view HttpHeaders::operator[](std::string_view name) const noexcept {
  const std::string* value = find(name);
  return value ? std::string_view(*value) : std::string_view();
}

void HttpHeaders::remove(std::string_view name) {
  std::erase_if(headers_, [name](const auto& header) { return isSameName(header.first, name); });
}

std::string originOf(std::string_view url) {
  size_t end = url.find("://");
  if (end == url.npos) return {};
  // The search begins after "://", whose slashes would otherwise end the origin.
  std::string origin(url.substr(0, url.find_first_of("/?#", end + 3)));
  // Without "@", npos + 1 wraps to 0 and nothing is erased.
  origin.erase(end + 3, origin.substr(end + 3).rfind('@') + 1);  // remove a user name
  for (char& c : origin)
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  bool isSecure = origin.starts_with("https:");
  if (!isSecure && !origin.starts_with("http:")) return {};
  std::string_view port = isSecure ? ":443" : ":80";
  if (origin.ends_with(port)) origin.erase(origin.size() - port.size());
  return origin;
}

bool isLocalHost(std::string_view host) {
  return host == "localhost" || host == "127.0.0.1" || host.ends_with(".localhost");
}

}  // namespace talvo
