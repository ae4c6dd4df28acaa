#include "models/TalLibraryService.h"

#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCollections.h"
#include "catalog/ZuCatErrors.h"
#include "catalog/ZuCatSharing.h"
#include "catalog/ZuCatSyncStatus.h"
#include "import/ImportMessages.h"
#include "media/HxZuRenditionServer.h"
#include "models/AssetList.h"
#include "models/OpenLibrary.h"
#include "models/TalActivityModel.h"
#include "models/TalAlbumsModel.h"
#include "models/TalAutoImport.h"
#include "models/TalComments.h"
#include "models/TalEditEventModel.h"
#include "models/TalEpochModel.h"
#include "models/TalFavoritesModel.h"
#include "models/TalLibraryTracksModel.h"
#include "models/TalLoupeModel.h"
#include "models/TalPhotoActions.h"
#include "models/TalStatusModel.h"
#include "models/TalZuBackground.h"
#include "models/TalZuImportService.h"
#include "platform/HxPlatformInfo.h"

namespace talvo {

namespace {

using MaybeText = std::optional<std::string>;

// Pictures.

bool showsManyPixels() {
  auto& platform = HxPlatformInfo::current();
  return !platform.isiPhone || platform.isHighDPIDevice;
}

void letShowPictures(HxModel& model, const Ref<Catalog>& catalog) {
  auto imageB = [](const AnyBehavior& image) {
    return LkReactive::tableB(Table{{"image", image}});
  };
  model.onOpen(
      "thumbnailCell(assetId, md5, requestTime)", "a photo, small, for the grid",
      [=](std::string assetId, MaybeText md5, std::optional<double> requestTime) {
        HxZuRenditionServer& pictures = HxZuRenditionServer::of(*catalog);
        if (requestTime) pictures.noteRequestStart(assetId, requestTime);
        return imageB(pictures.thumbnailB(
            assetId, {.want2x = showsManyPixels(),
                      .md5Hint = md5.value_or(""),
                      .readiness = TalEpochModel::currentEpochB(),
                      .scrollingReadiness = TalEpochModel::currentScrollingStoppedEpochB()}));
      });
  model.onOpen("largeCell(assetId)", "a photo for a grid of few", [=](std::string_view assetId) {
    return imageB(HxZuRenditionServer::of(*catalog).previewB(
        assetId, {.size = HxZuRenditionServer::PreviewSize::small}));
  });
  model.onOpen("previewImage(assetId)", "a photo that fills the screen",
               [=](std::string_view assetId) {
                 return imageB(HxZuRenditionServer::of(*catalog).previewB(assetId));
               });
}

// Grids.

std::vector<std::string> textsOf(const std::optional<Table>& list) {
  std::vector<std::string> texts;
  if (list)
    for (const Value& text : list->items()) texts.push_back(text.toText());
  return texts;
}

void letShowGrids(HxModel& model, const Ref<Catalog>& catalog) {
  auto gridB = [=](const PhotoScope& scope) {
    return AssetList::assetListModelB(ZuCatCollections::globalGridCollectionInfoB(*catalog, scope));
  };
  model.onOpen("allPhotos", "all photos, the latest first", [=] { return gridB({}); });
  model.onOpen("favorites", "the favourites, of everybody or the user's own", [=] {
    return TalFavoritesModel::curFilterB(*catalog)
        ->closingMapSwitchB([=](Value filter) {
          return AssetList::everyChangeB(ZuCatCollections::globalGridCollectionInfoB(
              *catalog, {.albumId = filter.isText() ? filter.toText() : "favorites"}));
        })
        // After the user has made another choice, the old grid stays until the new photos are
        // known.
        ->filterB([](const Table& grid) { return grid["photos"].isTable(); }, {Table()});
  });
  model.onOpen("album(albumId)", "the photos of an album",
               [=](std::string albumId) { return gridB({.albumId = albumId}); });
  model.onOpen("tracksArray(grouping, filter)",
               "the days and events of the library, or its people, places and so on",
               [=](MaybeText grouping, std::optional<Table> filter) {
                 return TalLibraryTracksModel::tracksArrayModel(catalog, grouping.value_or("date"),
                                                                {.filter = textsOf(filter)});
               });
  model.onOpen("viewMenuOptionsAvailability", "the views to choose from",
               [=] { return TalLibraryTracksModel::viewMenuOptionsAvailability(catalog); });
  model.onOpen(
      "trackCollection(albumId, grouping, filter, trackId)",
      "the photos of a day, an event and so on",
      [=](Value albumId, MaybeText grouping, std::optional<Table> filter, std::string trackId) {
        return AssetList::assetListModelB(ZuCatCollections::collectionInfoB(
            *catalog, grouping.value_or("date"), trackId,
            {.albumId = albumId.isText() ? albumId.toText() : "", .filter = textsOf(filter)}));
      });
  model.onOpen("albumList", "the albums, the latest change first",
               [=] { return ZuCatAlbums::albumsDateSortedB(*catalog); });
  model.onOpen("albumsViewModel", "the albums by name, to make and change them",
               [=] { return TalAlbumsModel::makeAlbumsViewModel(catalog); });
}

// Actions for photos.

void letAct(HxModel& model, const Ref<Catalog>& catalog) {
  model.onOpen("photoDeletion(limit)", "deletes photos", [=](std::optional<unsigned> limit) {
    return TalPhotoActions::photoDeletion(catalog, limit);
  });
  model.onOpen(
      "photoExporting(assetIds)", "saves photos among your pictures, with their edits",
      [=](const Table& assetIds) { return TalPhotoActions::photoExporting(catalog, assetIds); });
  model.onOpen(
      "photoSharing(assetIds)", "gets photos ready to be shared",
      [=](const Table& assetIds) { return TalPhotoActions::photoSharing(catalog, assetIds); });
  model.onOpen("hasOngoingCatalogWork", "whether photos are sent or taken in",
               [=] { return AnyPromise(TalPhotoActions::hasOngoingCatalogWorkP(*catalog)); });
  model.onOpen("photoAddToNewAlbum", "makes an album of photos",
               [=] { return TalPhotoActions::photoAddToNewAlbum(catalog); });
  model.onOpen("photoAddToExistingAlbum(assetIds)", "puts photos into an album",
               [=](const Table& assetIds) {
                 return TalPhotoActions::photoAddToExistingAlbum(catalog, assetIds);
               });
  model.onOpen("removeEventName", "takes photos out of their event",
               [=] { return TalPhotoActions::removeEventName(catalog); });
  model.onOpen("trackEditModel(trackId, grouping)", "names a track, and corrects its date",
               [=](const std::string& trackId, MaybeText grouping) {
                 return TalEditEventModel::trackEditModel(catalog, trackId,
                                                          grouping.value_or("date"));
               });
  model.onOpen("trackSplitModel(assetIds, trackId)", "makes an event of some photos of a track",
               [=](const Table& assetIds, const std::string& trackId) {
                 return TalEditEventModel::trackSplitModel(catalog, assetIds, trackId);
               });
  model.onOpen("assetDateEditModel(assetId)", "corrects a photo's date",
               [=](const std::string& assetId) {
                 return TalEditEventModel::assetDateEditModel(catalog, assetId);
               });
  model.onOpen("importModel", "takes in photos of the phone's library",
               [=] { return TalZuImportService::makeImportModel(catalog); });
}

/// The model of the screen that welcomes a new user.
Ref<HxModel> newUserSetup(const Ref<Catalog>& catalog) {
  ZuUser& user = catalog->zuUser();
  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"firstName", user.firstNameB()},
            {"setupComplete", user.accountStatusB()->closingMapB([](MaybeText status) {
               return status && status != "created";
             })}}));
  model->onEvent("setUpAutoImport", "has this library take in what is new on the phone", [catalog] {
    TalZuImportService::importWorker()
        .requestP(ImportMessages::cancelAllAutoImportRequests({}))
        ->runUntilDone();
    TalAutoImport::setAutoImportCatalogForUser(catalog->zuUserId(), catalog->getCatalogId());
    TalZuImportService::startAutoImportIfPossible(*catalog);
  });
  return model;
}

}  // namespace

Ref<HxModel> TalLibraryService::makeCatalogModel(const std::string& libraryId) {
  const OpenLibrary opened = openLibrary(libraryId);
  const Ref<HxModel>& model = opened.model;
  const Ref<Catalog>& catalog = opened.catalog;
  letShowPictures(*model, catalog);
  letShowGrids(*model, catalog);
  letAct(*model, catalog);
  model->onEvent("stopSync", "keeps the library as it is",
                 [catalog] { ZuCatSyncStatus::setSyncEnabled(*catalog, false); });
  model->onEvent("startSync", "keeps the library in step with the service",
                 [catalog] { ZuCatSyncStatus::setSyncEnabled(*catalog, true); });
  model->onOpen("makeEpochModel", "for the host: when the grid may go on loading",
                [] { return TalEpochModel::makeEpochModel(); });
  model->onOpen("backgroundModel", "whether work should go on in the background",
                [catalog] { return TalZuBackground::makeBackgroundModel(*catalog); });
  model->onOpen("conciseStatusBar", "how the library stands with the service, in a word",
                [catalog] { return TalStatusModel::makeConciseBarModel(catalog); });
  model->onOpen("detailedStatusView", "the same with details, and what the user has to resolve",
                [catalog] { return TalStatusModel::makeDetailedStatusViewModel(catalog); });
  model->onOpen("showCloudyButtonModel", "whether the status has anything to tell",
                [catalog] { return TalStatusModel::makeShowCloudyButtonModel(catalog); });
  model->onOpen("activityViewModel", "what the others did lately",
                [catalog] { return TalActivityModel::makeActivityViewModel(catalog); });
  model->onOpen("makeActivityBadgeModel", "how much of what the others did is new",
                [catalog] { return TalActivityModel::makeActivityBadgeModel(catalog); });
  using MaybeAlbum = std::optional<std::string>;
  model->onOpen("loupe(assetId, albumId)", "one photo, large, with all that can be done with it",
                [catalog](std::string assetId, MaybeAlbum albumId) {
                  return TalLoupeModel::make(catalog, assetId, albumId);
                });
  model->onOpen("comments(assetId, albumId)", "what people say of a photo",
                [catalog](std::string assetId, MaybeAlbum albumId) {
                  return TalComments::makeModel(catalog, assetId, albumId);
                });
  model->onOpen("favoritesViewModel", "whose favourites are shown",
                [catalog] { return TalFavoritesModel::makeFavoritesModel(catalog); });
  model->onOpen("prepareForStreamingPlayback(assetId)", "what a player needs for a video",
                [catalog](std::string assetId) {
                  return TalLoupeModel::streamingPlaybackP(catalog, assetId);
                });
  model->onOpen("shareUrl(assetId)", "shares a photo at once, and gives its web address",
                [catalog](std::string assetId) {
                  return AnyPromise(TalLoupeModel::shareUrlRecordP(catalog, assetId, false));
                });
  model->onOpen("shareUrlAndCaption(assetId)", "the same with what it shows",
                [catalog](std::string assetId) {
                  return AnyPromise(TalLoupeModel::shareUrlRecordP(catalog, assetId, true));
                });
  model->onOpen(
      "unshareAsset(assetId)", "ends a photo's web link at once",
      [catalog](std::string assetId) { return ZuCatSharing::unshareAssetP(*catalog, assetId); });
  model->onOpen("newUserSetup", "what a new user sees first",
                [catalog] { return newUserSetup(catalog); });
  model->onOpen("storeLink", "where a newer app is to be had, once the service wants one",
                [catalog] { return AnyPromise(ZuCatErrors::storeLinkP(*catalog)); });
  return model;
}

}  // namespace talvo
