#pragma once

// What a catalog has taken in already (import/ZuCatImport.h), for whoever brings photos or gives
// them away. A digest is the SHA-256 of an original in hexadecimal; another text raises an Error,
// and so does an empty URL.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatImport {

// The asset's id, or false. Behind the id of one whose original is lost stands "originalLost".

Promise<Value, Value> hasPhotoBySha256P(Catalog& catalog, std::string_view sha256);
Promise<Value> hasPhotoByLocalUrlP(Catalog& catalog, std::string_view localUrl);
/// The same for automatic import, which offers nothing twice, also if it has been deleted since.
Promise<Value, Value> hasAutoImportedPhotoWithSha256P(Catalog& catalog, std::string_view sha256);
Promise<Value> hasAutoImportedPhotoAtUrlP(Catalog& catalog, std::string_view localUrl);
Running<void> recordAutoImportUrl(Catalog& catalog, std::string_view localUrl);
Running<void> recordAutoImportSha256(Catalog& catalog, std::string_view sha256);
/// The edit that records one of the two, under "localUrl" or "sha256", for a write with others.
Table autoImportEdit(const char* key, std::string_view fact);

}  // namespace talvo::ZuCatImport
