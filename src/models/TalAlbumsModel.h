#pragma once

// The album models of a library: the list of albums, one album with its cover, and its settings.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"
#include "models/AlbumErrors.h"

namespace talvo::TalAlbumsModel {

using AlbumErrors::Generation;

/// The list of albums. The value has `albums`, a list of records of `id`, `name`, `updateTimeStamp`
/// and `captureDate`, sorted by name, and `canCreateAlbum`, which is false while the library is
/// being downloaded for the first time.
Ref<HxModel> makeAlbumsViewModel(const Ref<Catalog>& catalog,
                                 Generation generation = Generation::classic);

/// The settings of one album. The value describes a table (TableView.h), and also has `albumName`.
/// For the newer screens, it has `name`, `shared`, `allowDownloads` and `albumId` instead.
Ref<HxModel> makeAlbumsSettingsViewModel(const Ref<Catalog>& catalog, const std::string& albumId,
                                         Generation generation = Generation::classic);

/// Adds the events and sub-models of the list of albums to another model.
void addAlbumOperations(ModelMembers& model, const Ref<Catalog>& catalog, Generation generation);

/// Adds photos to an album, and tells the user if that fails.
Promise<Table> addToAlbumP(const Ref<Catalog>& catalog, std::string_view albumId,
                           const Table& assetIds, Generation generation = Generation::classic);

/// The names of all albums.
Behavior<Table> albumNamesB(Catalog& catalog);

}  // namespace talvo::TalAlbumsModel
