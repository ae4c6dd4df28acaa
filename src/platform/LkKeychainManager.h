#pragma once

// The device's safe place for small secrets: texts by key, which outlive the program and which only
// this app can read. One thread uses it (accounts/LkKeychainService.h). A failure raises an Error.

#include <optional>
#include <string>

namespace talvo {

class LkKeychainManager {
 public:
  virtual ~LkKeychainManager() = default;
  virtual std::optional<std::string> read(const std::string& key) = 0;
  virtual void write(const std::string& key, const std::string& value) = 0;
  /// A key without an entry is no failure.
  virtual void remove(const std::string& key) = 0;
};

}  // namespace talvo
