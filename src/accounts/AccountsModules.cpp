/*
 * Hands the registry to the two account classes, each of which adds its own worker.
 */
#include "accounts/AccountsModules.h"

#include "accounts/LkKeychainService.h"
#include "accounts/LkOAuth2Session.h"

namespace talvo {

void AccountsModules::addTo(ModuleRegistry& registry) {
  LkKeychainService::addWorkerTo(registry);
  LkOAuth2Session::addWorkerTo(registry);
}

}  // namespace talvo
