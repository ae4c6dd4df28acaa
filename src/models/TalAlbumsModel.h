#pragma once

// The albums of a library: their list, one album with its cover, and its settings.

#include "bridge/HxModel.h"
#include "bridge/PendingErrors.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalAlbumsModel {

/// Who shows the albums. The newer screens have their own queue of pending errors, with a code for
/// each kind of failure.
enum class Generation : uint8_t { classic, newer };

/// `albums` are records of `id`, `name`, `updateTimeStamp` and `captureDate`, by name;
/// `canCreateAlbum` is true once the library has been here in full.
Ref<HxModel> makeAlbumsViewModel(const Ref<Catalog>& catalog,
                                 Generation generation = Generation::classic);

/// `albumName`, and `sections` of rows to show, each with the event that it stands for. For the
/// newer screens `name`, `shared`, `allowDownloads` and `albumId`.
Ref<HxModel> makeAlbumsSettingsViewModel(const Ref<Catalog>& catalog, const std::string& albumId,
                                         Generation generation = Generation::classic);

/// Everything that the newer screens open by itself: the lists, one album, making and filling one.
void addAlbumModels(HxModel& library, const Ref<Catalog>& catalog);

// What to tell when something fails; the same for all who make, fill and share albums.

PendingError createError();
PendingError addError();
PendingError shareError();

}  // namespace talvo::TalAlbumsModel
