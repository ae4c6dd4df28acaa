/*
 * Turns two switches into start or stop requests to the agents that do the work. Nobody awaits the
 * requests, so callers learn nothing about failures.
 */
#include "catalog/ZuCatCache.h"

#include "platform/HxPlatformInfo.h"
#include "transfers/WompaMessages.h"

namespace talvo {

void ZuCatCache::setPurgeEnabled(Catalog& catalog, bool isEnabled) {
  const std::string& id = catalog.getCatalogId();
  LkLogging::log("ZuCatalogService :: purge")
      .debug("Setting purgeEnabled for catalog %s to %s", id, isEnabled);
  catalog.wompa()
      .requestP(isEnabled ? WompaMessages::startPurgeAgent(id) : WompaMessages::stopPurgeAgent(id))
      ->runUntilDone();
}

void ZuCatCache::setDownloadOriginalsEnabled(Catalog& catalog, bool isEnabled) {
  if (!HxPlatformInfo::current().isDesktop) return;
  const std::string& id = catalog.getCatalogId();
  // Starting needs the user's id as well, while stopping needs only the catalog's.
  catalog.wompa()
      .requestP(isEnabled ? WompaMessages::startOriginalsAgent(id, catalog.zuUserId())
                          : WompaMessages::stopOriginalsAgent(id))
      ->runUntilDone();
}

}  // namespace talvo
