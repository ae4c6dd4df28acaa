#pragma once

// Determines from a document which of its parts still have to be sent to the service, and whether
// the device's files of an asset are still the same as the service's. The documents have the form
// of the overlay store.

#include <string>

#include "transfers/AssetPicture.h"

namespace talvo::ZuCatalogUploadStatus {

/// Returns the upload status of a document. It names the next step of its upload:
///
///   uploaded                    nothing to send
///   notUploaded_metadataOnly    an asset's fields
///   notUploaded                 an asset's fields, renditions and proxy; or another document
///   notUploadedStage2-original  an asset's original
///   recoveryEffort_original     the original is lost on this device, and to be looked for
///   deleted                     the deletion
///   _conflict                   nothing until the conflict is resolved
///
/// or any other text that the document has as `_zuMetadataUploadStatus`.
///
/// The catalog's index stores the result. If a change of this function gives another result for a
/// stored document, change the `mapVersion` of the tables in catalog/IndexTables_transfers.cpp too.
/// Otherwise devices don't send what they have to, until the document changes again.
std::string calculateUploadStatus(const Table& document);

inline bool shouldUploadRendition(const Table& asset, std::optional<std::string_view> revisionId,
                                  const AssetPicture& rendition) {
  return rendition.state(asset, revisionId) == AssetPicture::State::toBeSent;
}

// Whether the device's file is the one that the service's present link leads to. True for an
// original or a proxy that has no link yet.

bool assetOriginalIsValid(const Table& asset);
bool assetLatestOriginalIsValid(const Table& asset);
bool assetProxyIsValid(const Table& asset);

/// Returns where the file of a stored path is now: on a Mac the app's folder has had other names.
/// Call this before you open a stored path.
std::string checkAndCorrectLocalPath(std::string path);

/// Returns the content of a new asset that looks the same. It has no original yet, and nothing of
/// what the service and this device know about the upload of the first asset.
Table contentForNewAsset(const Table& asset);

/// Moves the files of a deleted photo to the trash, where the user finds them. Deletes its proxy,
/// which can be created again. A file that can't be moved stays.
void discardFiles(const Table& asset);

}  // namespace talvo::ZuCatalogUploadStatus
