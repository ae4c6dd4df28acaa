#pragma once

// Keeps secrets in the desktop's keychain (the Secret Service). Where none answers, or it
// refuses, the kernel keeps them while the user stays logged in to the machine; where that refuses
// too, they last as long as the program. They are never written to a file of ours.

#include <functional>
#include <map>

#include "platform/LkKeychainManager.h"

namespace talvo {

class LinuxKeychain final : public LkKeychainManager {
 public:
  /// Programs with other data folders have entries of their own. `say` tells the user, once, that
  /// a secret won't last.
  LinuxKeychain(std::string dataFolder, std::function<void(std::string_view)> say);

  std::optional<std::string> read(const std::string& key) override;
  void write(const std::string& key, const std::string& value) override;
  void remove(const std::string& key) override;

 private:
  bool hasDesktop();
  void removeOutsideDesktop(const std::string& key);
  std::string nameOf(const std::string& key) const { return "talvo:" + dataFolder_ + ":" + key; }

  const std::string dataFolder_;
  std::function<void(std::string_view)> say_;  // until it has been said
  std::optional<bool> hasDesktop_;
  std::map<std::string, std::string> entries_;  // that nobody else takes
};

}  // namespace talvo
