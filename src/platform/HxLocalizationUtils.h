#pragma once

// The user's language and region, as the device is set. They stay the same while the program runs.

#include <string>

namespace talvo {

class HxLocalizationUtils {
 public:
  virtual ~HxLocalizationUtils() = default;

  /// Language and region, such as "en-US".
  virtual std::string getLocaleId() const = 0;
  /// Such as "en".
  std::string getLanguageCode() const;
  /// Such as "US"; empty when the user has set a language without a region.
  std::string getRegionCode() const;
};

}  // namespace talvo
