#pragma once

// Functions for URIs, query strings and paths. They don't check their input: a malformed text is
// parsed as far as possible.

#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "kernel/NyUri.h"

namespace talvo::HxURI {

inline NyUri parse(std::string_view uri) { return NyUri(uri); }
/// Returns the URI that a reference in the document at `base` leads to. A reference such as
/// "#there" is returned as it is.
std::string resolve(std::string_view base, std::string_view reference);

/// Escapes a text: every byte but letters, digits and "_" becomes "%" and two hexadecimal digits.
std::string escape(std::string_view text);
/// Unescapes a text. "+" stays, as does "%" without two digits. (See also NyUri::decode.)
std::string unescape(std::string_view text);

using Query = std::map<std::string, std::string>;
/// Returns the pairs of "a=1&b=2", still escaped. If a key comes twice, the last value counts. Keys
/// without a value are left out.
Query parseQueryString(std::string_view query);
/// Returns a query string with escaped keys and values.
std::string buildQueryString(const Query& query);

// Paths, with "/" between their components.

/// Returns the path of the folder above, and the last component.
std::pair<std::string, std::string> stringByDeletingLastPathComponent(std::string_view path);
/// Joins a path and a component with exactly one "/". If the path is empty, returns the component.
std::string stringByAppendingPathComponents(std::string_view path, std::string_view component);

// Conversions between URI paths and the paths of this device's files.

/// Changes only the separators. Escapes such as "%20" stay, so pass a decoded path.
std::string uriPathToFilePath(std::string path);
/// Changes the separators, and escapes spaces, "%", "#" and "?".
std::string filePathToURIPath(std::string_view path);
/// Returns a URI such as "file:////photos/a%20b.jpg".
std::string uriFromFilePath(std::string_view path);

}  // namespace talvo::HxURI
