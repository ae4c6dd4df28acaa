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

void throwIfFailed(GError* error) {
  if (!error) return;
  const std::string message = error->message;
  g_error_free(error);
  throw Error("The keychain says: " + message);
}

// The kernel's.

constexpr key_serial_t kOfUser = KEY_SPEC_USER_KEYRING;

bool writeToKernel(const std::string& name, const std::string& value) {
  key_serial_t key = add_key("user", name.c_str(), value.data(), value.size(), kOfUser);
  // Else only this login session could read it again.
  return key >= 0 && keyctl_setperm(key, KEY_POS_ALL | KEY_USR_ALL) == 0;
}

key_serial_t findInKernel(const std::string& name) {
  return static_cast<key_serial_t>(keyctl_search(kOfUser, "user", name.c_str(), 0));
}

}  // namespace

LinuxKeychain::LinuxKeychain(std::string dataFolder, std::function<void(std::string_view)> say)
    : dataFolder_(std::move(dataFolder)), say_(std::move(say)) {}

LinuxKeychain::Place LinuxKeychain::place() {
  if (!place_) place_ = hasDesktopKeychain() ? Place::desktop : Place::kernel;
  return *place_;
}

std::optional<std::string> LinuxKeychain::read(const std::string& key) {
  std::optional<std::string> found;
  if (place() == Place::desktop) {
    GError* error = nullptr;
    char* secret = secret_password_lookup_sync(&kSchema, nullptr, &error, "folder",
                                               dataFolder_.c_str(), "key", key.c_str(), nullptr);
    throwIfFailed(error);
    if (secret) found = secret;
    secret_password_free(secret);
  } else if (auto known = entries_.find(key); known != entries_.end()) {
    found = known->second;
  } else if (key_serial_t entry = findInKernel(nameOf(key)); entry >= 0) {
    void* secret = nullptr;
    if (long length = keyctl_read_alloc(entry, &secret); length >= 0)
      found.emplace(static_cast<char*>(secret), static_cast<size_t>(length));
    std::free(secret);
  }
  return found;
}

void LinuxKeychain::write(const std::string& key, const std::string& value) {
  if (place() == Place::desktop) {
    GError* error = nullptr;
    secret_password_store_sync(&kSchema, SECRET_COLLECTION_DEFAULT, "Talvo", value.c_str(), nullptr,
                               &error, "folder", dataFolder_.c_str(), "key", key.c_str(), nullptr);
    return throwIfFailed(error);
  }
  if (place_ == Place::kernel && !writeToKernel(nameOf(key), value)) place_ = Place::program;
  if (place_ == Place::program) entries_[key] = value;
  if (auto say = std::exchange(say_, nullptr))
    say(place_ == Place::kernel
            ? "-- No keychain answers: sign-ins last until you log out of this machine"
            : "-- No keychain answers: sign-ins last until this program ends");
}

void LinuxKeychain::remove(const std::string& key) {
  if (place() == Place::desktop) {
    GError* error = nullptr;
    secret_password_clear_sync(&kSchema, nullptr, &error, "folder", dataFolder_.c_str(), "key",
                               key.c_str(), nullptr);
    return throwIfFailed(error);
  }
  entries_.erase(key);
  if (key_serial_t entry = findInKernel(nameOf(key)); entry >= 0) keyctl_unlink(entry, kOfUser);
}

}  // namespace talvo
