#pragma once

// For tests of whatever needs an account: signs somebody in on a simulated device.

#include "accounts/AccountsModules.h"
#include "accounts/TalZuSetup.h"
#include "accounts/ZuAccountService.h"
#include "docstore/DocStoreModules.h"
#include "net/NetModules.h"
#include "runtime/RuntimeModules.h"
#include "service/SimulatedService.h"
#include "util/LkPrefs.h"

namespace talvo {

/// The modules that an account needs.
inline void addModulesForAccountsTo(ModuleRegistry& modules) {
  RuntimeModules::addTo(modules);
  DocStoreModules::addTo(modules);
  NetModules::addTo(modules);
  AccountsModules::addTo(modules);
}

/// Signs somebody in, as the current user of the calling process.
inline Ref<ZuUser> signIn(const cloud::SimulatedService& cloud, const cloud::User& account) {
  Universe::current().process().provide(std::make_shared<ServiceAccess>(cloud.access()));
  TalZuSetup::setupCredentials();
  LkPrefs::set("ivqBaseUrl", cloud.url() + "/identity");
  const auto session = make<LkOAuth2Session>(account.id);
  session->storeTokensP(account.refreshToken, account.accessToken);
  ZuAccountService::setCurrentUser(account.id);
  Ref<ZuUser> user = ZuUser::make(account.id);
  session->close();
  return user;
}

}  // namespace talvo
