#pragma once

// Keeps secrets in the desktop's keychain (the Secret Service). Where none answers, the kernel
// keeps them while the user stays logged in to the machine; where it refuses, they last as long as
// the program. They are never written to a file of ours.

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
  enum class Place { desktop, kernel, program };
  Place place();
  std::string nameOf(const std::string& key) const { return "talvo:" + dataFolder_ + ":" + key; }

  const std::string dataFolder_;
  std::function<void(std::string_view)> say_;  // until it has been said
  std::optional<Place> place_;
  std::map<std::string, std::string> entries_;  // of a program that is left alone
};

}  // namespace talvo
