#pragma once

// What the diagnostic log says of an open catalog.

namespace talvo {

class ZuCatalogServiceImp;

namespace ZuCatDiagnosticLog {

/// Adds a section about the catalog to the report that is being made, once the catalog's name is
/// known.
void sendDiagnosticLogData(ZuCatalogServiceImp& catalog);
/// Has every report get that section, from now on until the catalog closes.
void takePart(ZuCatalogServiceImp& catalog);

}  // namespace ZuCatDiagnosticLog

}  // namespace talvo
