#pragma once

// Proxies: smaller raw files that the service makes of photos. An editor works on the proxy if the
// original isn't on this device.

#include "catalog/PhotoFiles.h"

namespace talvo::ZuCatProxies {

using PhotoFiles::Where;
/// Resolves with whether the photo has an up-to-date proxy: on this device, or with
/// `Where::anywhere` also on the service.
Promise<bool> proxyAvailableP(Catalog& catalog, std::string_view photoId, Where where);

// The following functions resolve with an absent path if the photo's id is empty.

/// Returns the path of the proxy, and downloads it first if needed and allowed by `where`.
PhotoFiles::RequestedFile proxyDataPathP(Catalog& catalog, std::string_view photoId, Where where);

/// Asks the service to make a proxy, and downloads it. Resolves with the path of the file.
Promise<Value> requestZuGenerateProxyP(Catalog& catalog, std::string photoId);

}  // namespace talvo::ZuCatProxies
