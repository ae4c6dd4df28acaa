#pragma once

// Proxies: smaller raw files that the service makes of photos. An editor works on one where the
// original isn't on this device.

#include "catalog/PhotoFiles.h"

namespace talvo::ZuCatProxies {

/// Whether the photo has a proxy that is current: on this device, or also on the service.
using PhotoFiles::Where;
Promise<bool> proxyAvailableP(Catalog& catalog, std::string_view photoId, Where where);

// Without an id there is no file.

/// The proxy's file, downloaded if need be.
PhotoFiles::Wanted proxyDataPathP(Catalog& catalog, std::string_view photoId, Where where);

/// Asks the service to make a proxy, and downloads it. Gives its path.
Promise<Value> requestZuGenerateProxyP(Catalog& catalog, std::string photoId);

}  // namespace talvo::ZuCatProxies
