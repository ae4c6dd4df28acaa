#pragma once

// The album models for the newer screens: those of TalAlbumsModel.h, and others that create, fill
// and share an album in one step.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::DwAlbums {

/// Adds all album models to the model of a library: the lists, one album, and creating and filling
/// an album.
void addTo(HxModel& library, const Ref<Catalog>& catalog);

}  // namespace talvo::DwAlbums
