#pragma once

// The interface to the device's keychain. It stores secret texts permanently, under keys, and only
// this app can read them. All calls come from one thread (see accounts/LkKeychainService.h).
// Failures raise an Error.

#include <optional>
#include <string>

namespace talvo {

class LkKeychainManager {
 public:
  virtual ~LkKeychainManager() = default;
  virtual std::optional<std::string> read(const std::string& key) = 0;
  virtual void write(const std::string& key, const std::string& value) = 0;
  /// Removes the entry of a key. It isn't an error if there is none.
  virtual void remove(const std::string& key) = 0;
};

}  // namespace talvo
