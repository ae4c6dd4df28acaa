#pragma once

// What of a document still has to be sent to the service, and whether the files that the device
// keeps for an asset still match what the service has. All functions look at the document alone, as
// the overlay store gives it.

#include <string>

#include "transfers/AssetPicture.h"

namespace talvo::ZuCatalogUploadStatus {

/// One of these, which name the next step of its upload:
///
///   uploaded                    nothing to send
///   notUploaded_metadataOnly    an asset's fields
///   notUploaded                 an asset's fields, renditions and proxy; or another document
///   notUploadedStage2-original  an asset's original
///   recoveryEffort_original     the original is lost on this device, and to be looked for
///   deleted                     the deletion
///   _conflict                   nothing until the conflict is resolved
///
/// or whatever else the document says of itself.
std::string calculateUploadStatus(const Table& document);

inline bool shouldUploadRendition(const Table& asset, std::optional<std::string_view> revisionId,
                                  const AssetPicture& rendition) {
  return rendition.isToBeSent(asset, revisionId);
}

// Whether the device's file is that of the service's present link.

bool assetOriginalIsValid(const Table& asset);
bool assetLatestOriginalIsValid(const Table& asset);
bool assetProxyIsValid(const Table& asset);

/// Where the file of a stored path lies now: on a Mac the app's folder has had other names.
/// Whoever opens a stored path passes it through this.
std::string checkAndCorrectLocalPath(std::string path);

/// Puts the files of a deleted photo where the user finds them; a proxy can be made again. What
/// can't be moved stays.
void discardFiles(const Table& asset);

}  // namespace talvo::ZuCatalogUploadStatus
