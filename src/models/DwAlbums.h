#pragma once

// Albums on the newer screens: those of TalAlbumsModel, and what makes, fills and shares an album
// at once.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::DwAlbums {

/// Everything that these screens open: the lists, one album, making and filling one.
void addTo(HxModel& library, const Ref<Catalog>& catalog);

}  // namespace talvo::DwAlbums
