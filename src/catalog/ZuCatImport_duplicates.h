#pragma once

// Finds out what a catalog has already imported (import/ZuCatImport.h), so that nothing is imported
// twice. `sha256` is the SHA-256 of an original in hexadecimal. A text of another length raises an
// Error, and so does an empty URL.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatImport {

// The following functions resolve with false if the catalog doesn't have the photo. Those that
// search by SHA-256 have a second value: "originalLost" if the photo's original is lost.

/// Resolves with the id of the asset that has this original.
Promise<Value, Value> hasPhotoBySha256P(Catalog& catalog, std::string_view sha256);
/// Resolves with the id of the asset that was imported from this URL.
Promise<Value> hasPhotoByLocalUrlP(Catalog& catalog, std::string_view localUrl);
/// Like `hasPhotoBySha256P`, but also finds originals that automatic import has handled before,
/// even if the photo has been deleted since. The id is then that of an entry in the log of
/// automatic imports, not an asset's.
Promise<Value, Value> hasAutoImportedPhotoWithSha256P(Catalog& catalog, std::string_view sha256);
/// Like `hasPhotoByLocalUrlP`, but also finds URLs that automatic import has handled before, even
/// if the photo has been deleted since. For these, resolves with true instead of an id.
Promise<Value> hasAutoImportedPhotoAtUrlP(Catalog& catalog, std::string_view localUrl);
/// Resolves with the URLs for which `hasAutoImportedPhotoAtUrlP` doesn't resolve with false.
Promise<Rows> autoImportedUrlsP(Catalog& catalog);
/// Records that automatic import has handled the file at this URL.
Running<void> recordAutoImportUrl(Catalog& catalog, std::string_view localUrl);
/// Records that automatic import has handled this original.
Running<void> recordAutoImportSha256(Catalog& catalog, std::string_view sha256);
/// Returns the edit that `recordAutoImportUrl` or `recordAutoImportSha256` would make, to be
/// written together with others. The key is "localUrl" or "sha256", and `fact` its value.
Table autoImportEdit(const char* key, std::string_view fact);

}  // namespace talvo::ZuCatImport
