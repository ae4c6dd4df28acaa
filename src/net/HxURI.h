#pragma once

// URIs, query strings and paths as texts. Nothing in them is checked: what isn't well formed is
// taken as far as it goes.

#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "kernel/NyUri.h"

namespace talvo::HxURI {

inline NyUri parse(std::string_view uri) { return NyUri(uri); }
/// Where a reference leads that stands in the document at `base`. (A mere "#there" stays.)
std::string resolve(std::string_view base, std::string_view reference);

/// Every byte but letters, digits and "_" becomes "%" and two digits.
std::string escape(std::string_view text);
/// "+" stays, as does "%" without two digits. (See also NyUri::decode.)
std::string unescape(std::string_view text);

using Query = std::map<std::string, std::string>;
/// The pairs of "a=1&b=2", still escaped; of a key that comes twice, the last.
Query parseQueryString(std::string_view query);
/// Escapes keys and values.
std::string buildQueryString(const Query& query);

// Paths, with "/" between their components.

/// The path above, and the last component.
std::pair<std::string, std::string> stringByDeletingLastPathComponent(std::string_view path);
/// One "/" joins them, whoever brings it.
std::string stringByAppendingPathComponents(std::string_view path, std::string_view component);

// The same for paths of this device's files.

std::string uriPathToFilePath(std::string path);
std::string filePathToURIPath(std::string_view path);
/// "file:////photos/a%20b.jpg".
std::string uriFromFilePath(std::string_view path);

}  // namespace talvo::HxURI
