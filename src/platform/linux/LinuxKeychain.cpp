#include "platform/linux/LinuxKeychain.h"

#include <keyutils.h>
#include <libsecret/secret.h>

#include <cstdlib>

#include "core/Error.h"

namespace talvo {

namespace {

// The desktop's keychain.

const SecretSchema kSchema = {"net.talvo.Account",
                              SECRET_SCHEMA_NONE,
                              {{"folder", SECRET_SCHEMA_ATTRIBUTE_STRING},
                               {"key", SECRET_SCHEMA_ATTRIBUTE_STRING},
                               {nullptr, SECRET_SCHEMA_ATTRIBUTE_STRING}},
                              0,
                              nullptr,
                              nullptr,
                              nullptr,
                              nullptr,
                              nullptr,
                              nullptr,
                              nullptr};

bool hasDesktopKeychain() {
  GError* error = nullptr;
  SecretService* service = secret_service_get_sync(SECRET_SERVICE_OPEN_SESSION, nullptr, &error);
  if (service) g_object_unref(service);
  g_clear_error(&error);
  return service != nullptr;
}

/// Returns the error's message and frees the error. Returns an empty text if there was no error.
std::string takeMessage(GError* error) {
  const std::string message = error ? error->message : "";
  g_clear_error(&error);
  return message;
}
void throwIfFailed(GError* error) {
  if (std::string message = takeMessage(error); !message.empty())
    throw Error("The keychain says: " + message);
}

// The kernel's keychain.

constexpr key_serial_t kOfUser = KEY_SPEC_USER_KEYRING;

bool writeToKernel(const std::string& name, const std::string& value) {
  key_serial_t key = add_key("user", name.c_str(), value.data(), value.size(), kOfUser);
  // By default, only this login session could read the key again.
  return key >= 0 && keyctl_setperm(key, KEY_POS_ALL | KEY_USR_ALL) == 0;
}

key_serial_t findInKernel(const std::string& name) {
  return static_cast<key_serial_t>(keyctl_search(kOfUser, "user", name.c_str(), 0));
}

std::optional<std::string> readFromKernel(const std::string& name) {
  key_serial_t key = findInKernel(name);
  void* secret = nullptr;
  const long length = key < 0 ? -1 : keyctl_read_alloc(key, &secret);
  if (length < 0) return std::nullopt;
  std::string value(static_cast<char*>(secret), static_cast<size_t>(length));
  std::free(secret);
  return value;
}

}  // namespace

LinuxKeychain::LinuxKeychain(std::string dataFolder, std::function<void(std::string_view)> say)
    : dataFolder_(std::move(dataFolder)), say_(std::move(say)) {}

bool LinuxKeychain::hasDesktop() {
  if (!hasDesktop_) hasDesktop_ = hasDesktopKeychain();
  return *hasDesktop_;
}

std::optional<std::string> LinuxKeychain::read(const std::string& key) {
  // A secret that the desktop's keychain refused is newer than the one stored there.
  if (auto kept = entries_.find(key); kept != entries_.end()) return kept->second;
  if (auto kept = readFromKernel(nameOf(key))) return kept;
  if (!hasDesktop()) return std::nullopt;
  GError* error = nullptr;
  char* secret = secret_password_lookup_sync(&kSchema, nullptr, &error, "folder",
                                             dataFolder_.c_str(), "key", key.c_str(), nullptr);
  throwIfFailed(error);
  auto value = secret ? std::optional(std::string(secret)) : std::nullopt;
  secret_password_free(secret);
  return value;
}

void LinuxKeychain::write(const std::string& key, const std::string& value) {
  std::string why = "No keychain answers";
  if (hasDesktop()) {
    GError* error = nullptr;
    secret_password_store_sync(&kSchema, SECRET_COLLECTION_DEFAULT, "Talvo", value.c_str(), nullptr,
                               &error, "folder", dataFolder_.c_str(), "key", key.c_str(), nullptr);
    why = takeMessage(error);
    if (why.empty()) return removeOutsideDesktop(key);
  }
  const bool lasts = writeToKernel(nameOf(key), value);
  if (lasts) {
    entries_.erase(key);
  } else {
    removeOutsideDesktop(key);
    entries_[key] = value;
  }
  if (auto say = std::exchange(say_, nullptr))
    say("-- " + why + ": sign-ins last until " +
        (lasts ? "you log out of this machine" : "this program ends"));
}

void LinuxKeychain::removeOutsideDesktop(const std::string& key) {
  entries_.erase(key);
  if (key_serial_t entry = findInKernel(nameOf(key)); entry >= 0) keyctl_unlink(entry, kOfUser);
}

void LinuxKeychain::remove(const std::string& key) {
  removeOutsideDesktop(key);
  if (!hasDesktop()) return;
  GError* error = nullptr;
  secret_password_clear_sync(&kSchema, nullptr, &error, "folder", dataFolder_.c_str(), "key",
                             key.c_str(), nullptr);
  throwIfFailed(error);
}

}  // namespace talvo
