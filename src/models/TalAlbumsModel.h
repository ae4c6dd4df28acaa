#pragma once

// The albums of a library: their list, one album with its cover, and its settings.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"
#include "models/AlbumErrors.h"

namespace talvo::TalAlbumsModel {

using AlbumErrors::Generation;

/// `albums` are records of `id`, `name`, `updateTimeStamp` and `captureDate`, by name;
/// `canCreateAlbum` is true once the library has been here in full.
Ref<HxModel> makeAlbumsViewModel(const Ref<Catalog>& catalog,
                                 Generation generation = Generation::classic);

/// `albumName`, and `sections` of rows to show, each with the event that it stands for. For the
/// newer screens `name`, `shared`, `allowDownloads` and `albumId`.
Ref<HxModel> makeAlbumsSettingsViewModel(const Ref<Catalog>& catalog, const std::string& albumId,
                                         Generation generation = Generation::classic);

/// What the list of albums opens, and what it can be sent.
void letWorkWithAlbums(ModelMembers& model, const Ref<Catalog>& catalog, Generation generation);

/// The names that are taken.
AnyBehavior albumNamesB(const Ref<Catalog>& catalog);

}  // namespace talvo::TalAlbumsModel
