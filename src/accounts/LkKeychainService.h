#pragma once

// Small secrets that outlive the program, by key, for use on any thread. One worker thread of low
// priority keeps them in the device's keychain. If the keychain fails, the result is an error
// outcome.

#include "reactive/LkPromises.h"

namespace talvo {

class ModuleRegistry;

namespace LkKeychainService {

/// Returns the secret; std::nullopt if there is none.
Promise<std::optional<std::string>> readP(std::string_view key);

Running<void> writeP(std::string_view key, std::string_view value);
Running<void> deleteP(std::string_view key);

void addWorkerTo(ModuleRegistry& registry);

}  // namespace LkKeychainService

}  // namespace talvo
