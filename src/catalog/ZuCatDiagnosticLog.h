#pragma once

// The section of the diagnostic log about an open catalog.

namespace talvo {

class ZuCatalogServiceImp;

namespace ZuCatDiagnosticLog {

/// Adds the catalog's section to the report that is being made. Waits until the catalog's name is
/// known.
void sendDiagnosticLogData(ZuCatalogServiceImp& catalog);
/// Adds the catalog's section to all later reports, until the catalog closes.
void addToReports(ZuCatalogServiceImp& catalog);

}  // namespace ZuCatDiagnosticLog

}  // namespace talvo
