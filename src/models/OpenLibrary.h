#pragma once

// The common part of both models of a library (TalLibraryService.h and DwLibrary.h). While one of
// them is open, the library is synced with the service. On a phone, new photos are also imported,
// if the user has chosen this library for that.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo {

struct OpenLibrary {
  /// The value's fields:
  ///   catalogName
  ///   hasAnyAssets      false if there surely are no photos, and none are being downloaded
  ///   cantAccessReason  "doesNotExist", "noAccess" or "forceUpdate"; absent if it can be used. The
  ///                     app shows this in place of the library, whose photos may still be on this
  ///                     device for another user.
  ///   sharedUserCount   the number of other users; absent before the first sync
  Ref<HxModel> model;
  Ref<Catalog> catalog;
};

/// Opens a library. Raises an Error if nobody is signed in.
OpenLibrary openLibrary(const std::string& libraryId);

/// Makes all events and sub-models of a library's model, and those of its sub-models, fail once the
/// library has closed. Signing out closes it even while its model is open. Events and sub-models
/// that are added to `model` later aren't included.
void failOnceClosed(HxModel& model, const Ref<Catalog>& catalog);

}  // namespace talvo
