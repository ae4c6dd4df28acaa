#pragma once

// Reports of abuse.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatAbuse {

/// Resolves with the address at which the user can report a shared photo as abusive. `rendition`
/// has to be "thumbnail" or "preview"; anything else raises an Error.
Promise<std::string> abuseReportingUrlP(Catalog& catalog, std::string_view photoId,
                                        std::string_view rendition);

}  // namespace talvo::ZuCatAbuse
