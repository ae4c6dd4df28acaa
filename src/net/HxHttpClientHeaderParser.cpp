#include "net/HxHttpClientHeaderParser.h"

namespace talvo {

HttpHeaders HxHttpClientHeaderParser::parseHeaderString(std::string_view text) {
  HttpHeaders headers;
  std::string name, value;
  auto endHeader = [&] {
    if (!name.empty()) headers.add(std::exchange(name, {}), std::move(value));
  };
  while (!text.empty()) {
    std::string_view line = text.substr(0, text.find_first_of("\r\n"));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (line.empty()) continue;
    if (line.starts_with(' ')) {
      if (!name.empty()) value += line;
      continue;
    }
    endHeader();
    size_t colon = line.find(':');
    if (colon == 0 || colon >= line.size() - 1) continue;
    size_t start = std::min(line.find_first_not_of(" \t", colon + 1), line.size() - 1);
    name = line.substr(0, colon);
    value = line.substr(start);
  }
  endHeader();
  return headers;
}

std::vector<std::string> HxHttpClientHeaderParser::splitCookies(std::string_view joined) {
  constexpr std::string_view kDate = "xpires=";  // its first letter may be a capital one
  constexpr size_t kToComma = 12;                // and a day such as "Wed"
  std::vector<std::string> cookies;
  size_t begin = 0;
  for (size_t comma = 0; (comma = joined.find(',', comma)) != joined.npos; comma++) {
    const size_t date = joined.rfind(kDate, comma);
    if (date != joined.npos && comma - date < kToComma) continue;
    cookies.emplace_back(joined.substr(begin, comma - begin));
    begin = std::min(joined.find_first_not_of(" \t", comma + 1), joined.size());
  }
  cookies.emplace_back(joined.substr(begin));
  return cookies;
}

}  // namespace talvo
