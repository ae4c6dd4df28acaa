#pragma once

// The albums of a library: their list, one album with its cover, and its settings.

#include "bridge/HxModel.h"
#include "bridge/PendingErrors.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalAlbumsModel {

/// `albums` are records of `id`, `name`, `updateTimeStamp` and `captureDate`, by name;
/// `canCreateAlbum` is true once the library has been here in full.
Ref<HxModel> makeAlbumsViewModel(const Ref<ZuCatalogServiceImp>& catalog);

/// `albumName`, and `sections` of rows to show, each with the event that it stands for.
Ref<HxModel> makeAlbumsSettingsViewModel(const Ref<ZuCatalogServiceImp>& catalog,
                                         const std::string& albumId);

/// For whoever shares an album.
PendingError shareError();

}  // namespace talvo::TalAlbumsModel
