#pragma once

// Stores secrets in the desktop's keychain (the Secret Service). If that isn't available or
// refuses, the kernel stores them until the user logs out. If the kernel refuses too, they are kept
// in memory until the program ends. This class never writes them to a file.

#include <functional>
#include <map>

#include "platform/LkKeychainManager.h"

namespace talvo {

class LinuxKeychain final : public LkKeychainManager {
 public:
  /// Programs with different data folders have separate entries. `say` is called once, with a
  /// message for the user, if a secret can't be stored permanently.
  LinuxKeychain(std::string dataFolder, std::function<void(std::string_view)> say);

  std::optional<std::string> read(const std::string& key) override;
  void write(const std::string& key, const std::string& value) override;
  void remove(const std::string& key) override;

 private:
  bool hasDesktop();
  void removeOutsideDesktop(const std::string& key);
  std::string nameOf(const std::string& key) const { return "talvo:" + dataFolder_ + ":" + key; }

  const std::string dataFolder_;
  std::function<void(std::string_view)> say_;  // null after it was called
  std::optional<bool> hasDesktop_;
  std::map<std::string, std::string> entries_;  // those that can't be stored elsewhere
};

}  // namespace talvo
