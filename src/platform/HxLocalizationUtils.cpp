#include "platform/HxLocalizationUtils.h"

namespace talvo {

std::string HxLocalizationUtils::getLanguageCode() const {
  std::string id = getLocaleId();
  return id.substr(0, id.find('-'));
}

std::string HxLocalizationUtils::getRegionCode() const {
  // The script may be between the language and the region: "zh-Hant-TW".
  std::string id = getLocaleId();
  size_t last = id.rfind('-');
  if (last == std::string::npos || id.size() - last - 1 > 3) return "";
  return id.substr(last + 1);
}

}  // namespace talvo
