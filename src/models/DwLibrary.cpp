/*
 * Opens a library, and adds the album models to that same model before returning it.
 */
#include "models/DwLibrary.h"

#include "models/DwAlbums.h"
#include "models/OpenLibrary.h"

namespace talvo {

Ref<HxModel> DwLibrary::makeLibraryModel(const std::string& libraryId) {
  const auto [model, catalog] = openLibrary(libraryId);
  DwAlbums::addTo(*model, catalog);
  failOnceClosed(*model, catalog);
  return model;
}

}  // namespace talvo
