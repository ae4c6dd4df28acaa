#pragma once

// The sheet where the user names events and corrects dates: for a track of the grid, for photos
// that are split off from a track, and for one photo.
//
// The value's fields:
//   eventName, nearbyEventNames  the track's event, and up to four others to choose from
//   captureDate                  the date of its first photo
//   dateText, timeText           the date that the user is choosing
//   relativeDateTitle            by how much the dates of a track's photos will change
//   includeDateEdit, includeNameEdit  false where the sheet has no such part

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalEditEventModel {

/// Edits the photos that the track has when this is called, even if the track changes later.
Ref<HxModel> trackEditModel(const Ref<Catalog>& catalog, const std::string& trackId,
                            const std::string& grouping);
Ref<HxModel> trackSplitModel(const Ref<Catalog>& catalog, const Table& assetIds,
                             const std::string& trackId);
Ref<HxModel> assetDateEditModel(const Ref<Catalog>& catalog, const std::string& assetId);

}  // namespace talvo::TalEditEventModel
