/*
 * Resolves references against a base address, handles query strings, and cuts, joins and converts
 * paths. `resolve` splits both addresses with NyUri, merges a relative path with the base's folder
 * and has `cleanPath` take out the dots. `buildQueryString` escapes what it joins, but
 * `parseQueryString` doesn't unescape, so a round trip needs `unescape` on the keys and values.
 */
#include "net/HxURI.h"

#include <algorithm>
#include <charconv>

#include "core/Contains.h"
#include "core/LkLogging.h"
#include "core/PercentEscapes.h"
#include "platform/HxPlatformInfo.h"
#include "util/LkStringUtils.h"

namespace talvo::HxURI {

namespace {

/// Replaces a part, such as "//", by "/" until the path doesn't contain it any more.
void reduce(std::string& path, std::string_view part) {
  // Searching on from `at` is enough: the parts begin and end with "/", so the new "/" can't
  // complete a match further left. "/././g" becomes "/./g", then "/g".
  for (size_t at = 0; (at = path.find(part, at)) != path.npos;) path.replace(at, part.size(), "/");
}

/// Takes out "/./", "/folder/../" and the like, and what leads above the root.
std::string cleanPath(std::string path) {
  reduce(path, "/./");
  if (path.ends_with("/.")) path.pop_back();

  // The loop below only finds ".." between two slashes. "/b/c/.." thus becomes "/b/c/../" and ends
  // as "/b/".
  if (path.ends_with("/..")) path += '/';
  for (size_t up = path.find("/../"); up != path.npos;) {
    // Without the test for 0, `up - 1` would wrap round and `rfind` would search the whole path.
    size_t folder = up == 0 ? path.npos : path.rfind('/', up - 1);
    if (folder == path.npos || folder + 1 == up) {
      up = path.find("/../", up + 1);  // no folder stands before it
    } else {
      path.erase(folder, up + 3 - folder);
      // Starts over from the left, as the slash before the erased folder may begin the next match:
      // "/b/c/../../g" becomes "/b/../g", then "/g".
      up = path.find("/../");
    }
  }
  if (path.starts_with("../")) path.erase(0, 2);
  if (path == "..") path = "/";
  reduce(path, "/../");
  // Must follow the handling of "..": "/a//../g" becomes "/a/g", but collapsing "//" first would
  // give "/g".
  reduce(path, "//");
  return path == "." ? "" : path;
}

char separator() { return HxPlatformInfo::current().isWindows ? '\\' : '/'; }

}  // namespace

std::string resolve(std::string_view baseText, std::string_view referenceText) {
  const NyUri base(baseText), reference(referenceText);
  const std::string fragment = reference.fragment ? "#" + *reference.fragment : "";
  if (reference.rawPath.empty() && !reference.scheme && !reference.authority && !reference.query)
    return fragment;
  if (reference.scheme) return std::string(referenceText);

  std::string path = reference.rawPath;
  // Only a path that is merged with the base is cleaned; "/./g" keeps its dot.
  if (!reference.authority && !path.starts_with('/')) {
    // Without a slash, `rfind` returns npos, and adding 1 wraps to 0, so the folder is empty.
    std::string folder = base.rawPath.substr(0, base.rawPath.rfind('/') + 1);
    if (base.authority && base.rawPath.empty()) folder = "/";
    path = cleanPath(folder + path);
  }
  std::string target = base.scheme ? *base.scheme + ":" : "";
  if (const auto& authority = reference.authority ? reference.authority : base.authority)
    target += "//" + *authority;
  target += path;
  if (reference.query) target += "?" + *reference.query;
  return target + fragment;
}

std::string escape(std::string_view text) {
  return percentEscaped(text, LkStringUtils::isWordCharacter, HexDigits::lower);
}

std::string unescape(std::string_view text) {
  std::string plain(text);
  // As "%2B", a plus sign comes out of `decode` as "+", however `decode` treats a bare one.
  LkStringUtils::replaceAll(plain, "+", "%2B");
  return NyUri::decode(plain);
}

Query parseQueryString(std::string_view query) {
  Query pairs;
  while (!query.empty()) {
    std::string_view pair = query.substr(0, query.find('&'));
    // The last pair has no "&" after it, so the count is capped at what is left.
    query.remove_prefix(std::min(pair.size() + 1, query.size()));
    size_t equals = pair.find('=');
    // Skips "=x", "y=" and "x". For an empty pair, `size() - 1` wraps to npos, which is what
    // `equals` holds then.
    if (equals == 0 || equals >= pair.size() - 1) continue;
    std::string key(pair.substr(0, equals));
    auto [place, isNew] = pairs.insert_or_assign(key, std::string(pair.substr(equals + 1)));
    if (!isNew) LkLogging::log("HxURI").warn("Duplicate key in url Query string: %s", key);
  }
  return pairs;
}

std::string buildQueryString(const Query& query) {
  std::string text;
  for (const auto& [key, value] : query)
    text += (text.empty() ? "" : "&") + escape(key) + "=" + escape(value);
  return text;
}

std::pair<std::string, std::string> stringByDeletingLastPathComponent(std::string_view path) {
  if (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
  size_t slash = path.rfind('/');
  if (slash == path.npos) return {"", std::string(path)};
  // At least one character stays, so the parent of "/bah" is "/" and not empty.
  return {std::string(path.substr(0, std::max<size_t>(slash, 1))),
          std::string(path.substr(slash + 1))};
}

std::string stringByAppendingPathComponents(std::string_view path, std::string_view component) {
  if (path.empty()) return std::string(component);
  if (path.ends_with('/')) path.remove_suffix(1);
  if (component.starts_with('/')) component.remove_prefix(1);
  return std::string(path) + "/" + std::string(component);
}

std::string uriPathToFilePath(std::string path) {
  std::ranges::replace(path, '/', separator());
  return path;
}

std::string filePathToURIPath(std::string_view path) {
  std::string uriPath(path);
  std::ranges::replace(uriPath, separator(), '/');
  auto isPlain = [](char c) { return !contains(std::string_view(" %#?"), c); };
  return percentEscaped(uriPath, isPlain, HexDigits::lower);
}

std::string uriFromFilePath(std::string_view path) { return "file:///" + filePathToURIPath(path); }

}  // namespace talvo::HxURI
