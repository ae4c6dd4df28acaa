#include "accounts/TalZuSetup.h"

#include "accounts/HxIvqAppIdentity.h"
#include "core/LkLogging.h"
#include "kernel/NyConfiguration.h"
#include "service/ServiceAccess.h"
#include "util/LkPrefs.h"

namespace talvo {

void TalZuSetup::setupCredentials() {
  const Value chosen = LkPrefs::get("zuServerOverrideUrl");
  const Table configured = NyConfiguration::section("service");
  ServiceAccess access = ServiceAccess::current();
  for (const char* deployment : {"test", "staging"}) {
    const Value& other = configured[deployment];
    if (!chosen.isText() || !other.isTable() || other.table()["url"] != chosen) continue;
    access = ServiceAccess::read(other.table(), std::string("service.") + deployment);
    break;
  }
  LkLogging::log("TalZuSetup").debug("setting url: %s clientId to: %s", chosen, access.clientId);
  HxIvqAppIdentity::setClientIdAndSecret(access.clientId, access.clientSecret);
}

}  // namespace talvo
