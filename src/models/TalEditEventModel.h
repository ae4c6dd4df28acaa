#pragma once

// The sheet on which events are named and dates corrected: for a track of the grid, for photos
// split off from one, and for one photo.
//
// The value's fields:
//   eventName, nearbyEventNames  of the track, and up to four to choose from
//   captureDate                  of its first photo
//   dateText, timeText           the date that the user is choosing
//   relativeDateTitle            by how much the photos of a track will move
//   includeDateEdit, includeNameEdit  false where the sheet has no such part

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalEditEventModel {

/// It edits the photos that the track has now, whatever the track becomes.
Ref<HxModel> trackEditModel(const Ref<Catalog>& catalog, const std::string& trackId,
                            const std::string& grouping);
Ref<HxModel> trackSplitModel(const Ref<Catalog>& catalog, const Table& assetIds,
                             const std::string& trackId);
Ref<HxModel> assetDateEditModel(const Ref<Catalog>& catalog, const std::string& assetId);

}  // namespace talvo::TalEditEventModel
