#include "platform/HttpMessages.h"

#include <strings.h>

#include <algorithm>

namespace talvo {

const std::string* HttpHeaders::find(std::string_view name) const noexcept {
  auto found = std::ranges::find_if(headers_, [name](const auto& header) {
    return header.first.size() == name.size() &&
           strncasecmp(header.first.data(), name.data(), name.size()) == 0;
  });
  return found == headers_.end() ? nullptr : &found->second;
}

std::string_view HttpHeaders::operator[](std::string_view name) const noexcept {
  const std::string* value = find(name);
  return value ? std::string_view(*value) : std::string_view();
}

}  // namespace talvo
