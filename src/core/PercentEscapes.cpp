#include "core/PercentEscapes.h"

namespace talvo {

std::string percentEscaped(std::string_view text, bool (*isPlain)(char), HexDigits digits) {
  const char* digit = digits == HexDigits::upper ? "0123456789ABCDEF" : "0123456789abcdef";
  std::string escaped;
  for (char c : text) {
    if (isPlain(c)) {
      escaped += c;
    } else {
      const auto byte = static_cast<unsigned char>(c);
      escaped += {'%', digit[byte >> 4], digit[byte & 15]};
    }
  }
  return escaped;
}

}  // namespace talvo
