#pragma once

#include "catalog/ZuCatalogService.h"

namespace talvo {

/// Imports originals again whose documents were lost before their upload (media/StrayOriginals.h).
/// Waits until these originals are known. Further calls for the same catalog do nothing.
void importUnknownOriginals(const Ref<Catalog>& catalog);

}  // namespace talvo
