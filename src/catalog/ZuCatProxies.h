#pragma once

// Proxies: smaller raw files that the service makes of photos. An editor works on one where the
// original isn't on this device.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatProxies {

/// Whether the photo has a proxy that is current: on this device, or also on the service.
enum class Where : uint8_t { onDevice, anywhere };
Promise<bool> proxyAvailableP(ZuCatalogServiceImp& catalog, std::string_view photoId, Where where);

struct ProxyPath {
  /// The proxy's file, downloaded if need be. Absent for an unknown photo, and for one whose proxy
  /// isn't on this device when only that is asked for.
  Promise<Value> pathP;
  /// Bytes that have come, and how many there will be; 0 and 1 before a download.
  Behavior<double, double> progressB;
};
ProxyPath proxyDataPathP(ZuCatalogServiceImp& catalog, std::string_view photoId, Where where);

/// Asks the service to make a proxy, and downloads it. Gives its path.
Promise<Value> requestZuGenerateProxyP(ZuCatalogServiceImp& catalog, std::string_view photoId);

}  // namespace talvo::ZuCatProxies
