/*
 * Builds the value behind one photo's row from the catalogue's favourite and comment data, and
 * adds the event that changes the favourite. Data flows into the table, while the event goes
 * through `PhotoChanges`.
 */
#include "models/TalOneUpViewModel.h"

#include "catalog/ZuCatFavorites.h"
#include "models/PhotoChanges.h"
#include "models/TalComments.h"

namespace talvo {

Ref<HxModel> TalOneUpViewModel::makeOneUpViewModel(const Ref<Catalog>& catalog,
                                                   const std::string& assetId,
                                                   const Value& hideSocialElements,
                                                   const std::optional<std::string>& albumId) {
  // `albumId` goes only to the two comment fields, so the favourite fields don't depend on the
  // album.
  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"hideSocialElements", hideSocialElements},
            {"isMyFavorite", ZuCatFavorites::isMyFavoriteB(*catalog, assetId)},
            {"displayFavoriteCount", TalComments::displayFavoriteCountB(*catalog, assetId)},
            {"commentCount", TalComments::numberOfCommentsB(*catalog, albumId, assetId)},
            {"hasMyComment", TalComments::hasMyCommentB(*catalog, albumId, assetId)}}));
  PhotoChanges::addToggleFavoriteEvent(*model, catalog, assetId);
  return model;
}

}  // namespace talvo
