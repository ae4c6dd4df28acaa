#pragma once

// What the diagnostic log says of an open catalog.

namespace talvo {

class ZuCatalogServiceImp;

namespace ZuCatDiagnosticLog {

/// Has every report get a section about the catalog, from now on until it closes.
void takePart(ZuCatalogServiceImp& catalog);

}  // namespace ZuCatDiagnosticLog

}  // namespace talvo
