#pragma once

// The language and region that the user has set on the device. They don't change while the program
// runs.

#include <string>

namespace talvo {

class HxLocalizationUtils {
 public:
  virtual ~HxLocalizationUtils() = default;

  /// Returns the language and region, such as "en-US".
  virtual std::string getLocaleId() const = 0;
  /// Returns the language, such as "en".
  std::string getLanguageCode() const;
  /// Returns the region, such as "US"; an empty text if the user has only set a language.
  std::string getRegionCode() const;
};

}  // namespace talvo
