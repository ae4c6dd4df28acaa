#pragma once

// Escapes bytes as URIs do: "%" and the byte's two hexadecimal digits. NyUri::decode reads them.

#include <string>
#include <string_view>

namespace talvo {

/// What `percentEscaped` writes for a slash: "%2f" or "%2F". Readers accept both. Signatures and
/// file names need the same one each time.
enum class HexDigits : bool { lower, upper };

/// Returns the text with each byte escaped for which `isPlain` returns false.
std::string percentEscaped(std::string_view text, bool (*isPlain)(char), HexDigits digits);

}  // namespace talvo
