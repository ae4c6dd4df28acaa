/*
 * Builds the model of one library, from which a screen opens everything else by name.
 * makeCatalogModel gets the model and its catalog from openLibrary, lets the helpers register
 * pictures, grids and photo actions, adds the remaining entries itself and hands the result to
 * failOnceClosed. Nothing registered here runs until a screen asks for it; the callback then fills
 * in defaults for absent arguments and passes the catalog to the module that does the work.
 * Callbacks outlive the function that registers them, so those that need the catalog hold their
 * own Ref to it.
 */
#include "models/TalLibraryService.h"

#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCollections.h"
#include "catalog/ZuCatErrors.h"
#include "catalog/ZuCatSharing.h"
#include "catalog/ZuCatSyncStatus.h"
#include "documents/UserFields.h"
#include "import/ImportMessages.h"
#include "media/HxZuRenditionServer.h"
#include "models/AssetList.h"
#include "models/OpenLibrary.h"
#include "models/PhotoChanges.h"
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
  // False only for an iPhone without a high-DPI screen. Any other device gets true, whatever its
  // screen.
  auto& platform = HxPlatformInfo::current();
  return !platform.isiPhone || platform.isHighDPIDevice;
}

void addPictureModels(HxModel& model, const Ref<Catalog>& catalog) {
  // Gives the three picture models the same shape, a table with the picture under "image".
  auto imageB = [](const HxZuRenditionServer::Picture& image) {
    return LkReactive::tableB(Table{{"image", image}});
  };
  model.onOpen(
      "thumbnailCell(assetId, md5, requestTime)", "a small photo for a grid",
      [=](std::string assetId, MaybeText md5, std::optional<double> requestTime) {
        HxZuRenditionServer& pictures = HxZuRenditionServer::of(*catalog);
        // Has to come before the picture is requested, so that the start is known when it arrives.
        // The test is for presence, so a time of 0 is recorded too.
        if (requestTime) pictures.recordRequestStart(assetId, requestTime);
        // Only thumbnails are tied to the epochs of TalEpochModel, so a grid can hold them back
        // while it scrolls. The two larger pictures below pass no readiness.
        return imageB(pictures.thumbnailB(
            assetId, {.want2x = showsManyPixels(),
                      .md5Hint = md5.value_or(""),
                      .readiness = TalEpochModel::currentEpochB(),
                      .scrollingReadiness = TalEpochModel::currentScrollingStoppedEpochB()}));
      });
  model.onOpen("largeCell(assetId)", "a photo for a grid with large cells",
               [=](std::string_view assetId) {
                 return imageB(HxZuRenditionServer::of(*catalog).previewB(
                     assetId, {.size = HxZuRenditionServer::PreviewSize::small}));
               });
  model.onOpen("previewImage(assetId)", "a photo that fills the screen",
               [=](std::string_view assetId) {
                 return imageB(HxZuRenditionServer::of(*catalog).previewB(assetId));
               });
}

// Grids.

/// Returns the names of filters: a screen gives one name, a list of names, or none.
std::vector<std::string> filtersIn(const Value& filter) {
  // Has to be tested first, as a text is not a table and would give no names below. The text "a"
  // gives {"a"}, a list of "a" and "b" gives both in that order, and null gives an empty vector.
  // Duplicates are kept.
  if (filter.isText()) return {filter.toText()};
  std::vector<std::string> names;
  for (const Value& name : filter.tableOrEmpty().items()) names.push_back(name.toText());
  return names;
}

void addGridModels(HxModel& model, const Ref<Catalog>& catalog) {
  // An empty scope means the whole library. The callbacks copy this lambda, and with it the Ref to
  // the catalog, because they run after addGridModels has returned.
  auto gridB = [=](const PhotoScope& scope) {
    return AssetList::assetListModelB(ZuCatCollections::globalGridCollectionInfoB(*catalog, scope));
  };
  model.onOpen("allPhotos", "lists all photos, the latest first", [=] { return gridB({}); });
  model.onOpen("favorites", "lists all favourites, or only your own", [=] {
    // Each new choice replaces the collection that is watched. A filter that is text is itself the
    // id of the album to list; any other value falls back to "favorites", which lists everybody's.
    return TalFavoritesModel::curFilterB(*catalog)
        ->closingMapSwitchB([=](Value filter) {
          return AssetList::everyChangeB(
              ZuCatCollections::globalGridCollectionInfoB(
                  *catalog, {.albumId = filter.isText() ? filter.toText() : "favorites"})
                  ->calmB(Delay::later()));
        })
        // After the user has made another choice, the old grid stays until the new photos are
        // known.
        ->filterB([](const Table& grid) { return grid["photos"].isTable(); }, {Table()});
  });
  model.onOpen("album(albumId)", "lists the photos of an album",
               [=](std::string albumId) { return gridB({.albumId = albumId}); });
  // An absent grouping means "date" here, in trackCollection and in trackEditModel. The three
  // defaults have to agree, because a screen takes a track's id from this list and opens the other
  // two with it.
  model.onOpen("tracksArray(grouping, filter)",
               "lists the tracks: photos by \"date\", \"events\", \"people\", \"places\"...",
               [=](MaybeText grouping, const Value& filter) {
                 return TalLibraryTracksModel::tracksArrayModel(catalog, grouping.value_or("date"),
                                                                {.filter = filtersIn(filter)});
               });
  model.onOpen("viewMenuOptionsAvailability", "lists the groupings for tracksArray",
               [=] { return TalLibraryTracksModel::viewMenuOptionsAvailability(catalog); });
  // albumId is taken as a Value, so a screen can pass null for a track of the whole library.
  // trackId has no such default and must be given.
  model.onOpen(
      "trackCollection(albumId, grouping, filter, trackId)",
      "lists the photos of a track: a day, an event and so on",
      [=](const Value& albumId, MaybeText grouping, const Value& filter, std::string trackId) {
        return AssetList::assetListModelB(ZuCatCollections::collectionInfoB(
            *catalog, grouping.value_or("date"), trackId,
            {.albumId = albumId.textOrEmpty(), .filter = filtersIn(filter)}));
      });
  model.onOpen("albumList", "lists the albums, the last changed first",
               [=] { return ZuCatAlbums::albumsDateSortedB(*catalog); });
  model.onOpen("albumsViewModel", "lists the albums by name, and can create and change them",
               [=] { return TalAlbumsModel::makeAlbumsViewModel(catalog); });
}

// Actions for photos.

/// Stops sharing a photo by a web link. If this can't be saved, tells the user.
Running<void> unshareP(Catalog& catalog, const std::string& assetId) {
  // A photo that is not shared is already in the state the user wants, so that failure is passed
  // over and others are reported. The comparison is with the exact message, so a change of its
  // wording in ZuCatSharing would make this case an error for the user.
  return ZuCatSharing::unshareAssetP(catalog, assetId)->observeP([](const Outcome& outcome) {
    if (outcome.message() != "asset is not shared") PhotoChanges::reportIfUnsaved(outcome);
  });
}

void addPhotoActions(HxModel& model, const Ref<Catalog>& catalog) {
  // An absent limit is passed on as absent, so the default is up to photoDeletion.
  model.onOpen("photoDeletion(limit)", "for deleting photos", [=](std::optional<unsigned> limit) {
    return TalPhotoActions::photoDeletion(catalog, limit);
  });
  model.onOpen(
      "photoExporting(assetIds)", "saves photos, with their edits, in your pictures folder",
      [=](const Table& assetIds) { return TalPhotoActions::photoExporting(catalog, assetIds); });
  model.onOpen(
      "photoSharing(assetIds)", "returns photos as JPEGs to share, with their captions",
      [=](const Table& assetIds) { return TalPhotoActions::photoSharing(catalog, assetIds); });
  // This opens a promise, not a model with a changing value. It answers once, so a screen that
  // wants to know again has to open it again.
  model.onOpen("hasOngoingCatalogWork", "whether an upload or import is running",
               [=] { return AnyPromise(TalPhotoActions::hasOngoingCatalogWorkP(*catalog)); });
  // Takes no photos yet: they arrive together with the album's name in its "createAlbum".
  // photoAddToExistingAlbum gets them when it is opened.
  model.onOpen("photoAddToNewAlbum", "for creating an album with photos",
               [=] { return TalPhotoActions::photoAddToNewAlbum(catalog); });
  model.onOpen("photoAddToExistingAlbum(assetIds)", "for adding these photos to an album",
               [=](const Table& assetIds) {
                 return TalPhotoActions::photoAddToExistingAlbum(catalog, assetIds);
               });
  model.onOpen("removeEventName", "for removing photos from their event",
               [=] { return TalPhotoActions::removeEventName(catalog); });
  // The id and the grouping belong together: "date\t2012-03-05" is a day's track, which fits the
  // default grouping "date".
  model.onOpen("trackEditModel(trackId, grouping)",
               "for correcting the event name or the date of a track (a day or event)",
               [=](const std::string& trackId, MaybeText grouping) {
                 return TalEditEventModel::trackEditModel(catalog, trackId,
                                                          grouping.value_or("date"));
               });
  model.onOpen("trackSplitModel(assetIds, trackId)",
               "for making an event of some photos of a track (a day or event)",
               [=](const Table& assetIds, const std::string& trackId) {
                 return TalEditEventModel::trackSplitModel(catalog, assetIds, trackId);
               });
  model.onOpen("assetDateEditModel(assetId)", "for correcting a photo's date",
               [=](const std::string& assetId) {
                 return TalEditEventModel::assetDateEditModel(catalog, assetId);
               });
  model.onOpen("importModel", "for importing photos of the phone",
               [=] { return TalZuImportService::makeImportModel(catalog); });
}

/// The model of the screen that welcomes a new user.
Ref<HxModel> newUserSetup(const Ref<Catalog>& catalog) {
  // Used only while the table below is built. The event captures the catalog instead and asks it
  // for the user's id when it runs.
  ZuUser& user = catalog->zuUser();
  auto model = make<HxModel>(LkReactive::tableB(
      // Unlike `firstNameB`, this is absent, not "(unknown)", until the profile has been read.
      Table{{"firstName",
             user.documents().fieldB(UserFields::kType, user.id(), UserFields::firstName.path())},
            {"setupComplete", user.accountStatusB()->closingMapB([](MaybeText status) {
               // Absent gives false, "created" gives false, any other status gives true. The first
               // test is needed because an empty optional also differs from "created", so a status
               // that is not yet known would count as complete.
               return status && status != "created";
             })}}));
  // The order matters. Requests of an earlier auto-import are cancelled first, then this library
  // is recorded as the user's target, and only then does importing start. Cancelling after the
  // start could remove the new requests as well.
  model->onEvent("setUpAutoImport", "imports new photos of the phone from now on", [catalog] {
    TalZuImportService::importWorker()
        .requestP(ImportMessages::cancelAllAutoImportRequests({}))
        ->runUntilDone();
    // The choice is stored under the user's id, so it does not apply to another user who signs in
    // on the device.
    TalAutoImport::setAutoImportCatalogForUser(catalog->zuUserId(), catalog->getCatalogId());
    TalZuImportService::startAutoImportIfPossible(*catalog);
  });
  return model;
}

}  // namespace

Ref<HxModel> TalLibraryService::makeCatalogModel(const std::string& libraryId) {
  // The model is what the screen sees and the catalog is what its entries work on. Each helper
  // needs both.
  const auto [model, catalog] = openLibrary(libraryId);
  addPictureModels(*model, catalog);
  addGridModels(*model, catalog);
  addPhotoActions(*model, catalog);
  // This event and startSync set one switch to a fixed value and do not toggle it, so sending
  // either twice has the same result as once.
  model->onEvent("stopSync", "stops syncing the library",
                 [catalog] { ZuCatSyncStatus::setSyncEnabled(*catalog, false); });
  model->onEvent("startSync", "starts syncing the library again",
                 [catalog] { ZuCatSyncStatus::setSyncEnabled(*catalog, true); });
  // Needs no catalog: the epoch is shared by all libraries, and thumbnailCell reads the same one.
  model->onOpen("makeEpochModel", "lets the pictures of grids load, which wait for its events",
                [] { return TalEpochModel::makeEpochModel(); });
  model->onOpen("backgroundModel",
                "whether an upload, download or import should continue in the background",
                [catalog] { return TalZuBackground::makeBackgroundModel(*catalog); });
  model->onOpen("conciseStatusBar", "the state of the sync, in a word",
                [catalog] { return TalStatusModel::makeConciseBarModel(catalog); });
  model->onOpen("detailedStatusView", "the state of the sync in detail, and conflicts to resolve",
                [catalog] { return TalStatusModel::makeDetailedStatusViewModel(catalog); });
  model->onOpen("showCloudyButtonModel", "whether to show a button for the state of the sync",
                [catalog] { return TalStatusModel::makeShowCloudyButtonModel(catalog); });
  model->onOpen("activityViewModel", "what other users of the library did",
                [catalog] { return TalActivityModel::makeActivityViewModel(catalog); });
  model->onOpen("makeActivityBadgeModel", "the number of new items in activityViewModel",
                [catalog] { return TalActivityModel::makeActivityBadgeModel(catalog); });
  // Without an albumId the photo is opened from the library as a whole; the absent value is passed
  // on as it is.
  model->onOpen("loupe(assetId, albumId)", "a large photo, and all that can be done with it",
                [catalog](std::string assetId, MaybeText albumId) {
                  return TalLoupeModel::make(catalog, assetId, albumId);
                });
  model->onOpen("comments(assetId, albumId)", "a photo's comments, and who likes it",
                [catalog](std::string assetId, MaybeText albumId) {
                  return TalComments::makeModel(catalog, assetId, albumId);
                });
  model->onOpen("favoritesViewModel", "for choosing whose favourites are listed",
                [catalog] { return TalFavoritesModel::makeFavoritesModel(catalog); });
  model->onOpen("prepareForStreamingPlayback(assetId)",
                "returns what a player needs to stream a video", [catalog](std::string assetId) {
                  return TalLoupeModel::streamingPlaybackP(catalog, assetId);
                });
  // Opening this is an action: the photo becomes reachable by the link. unshareAsset takes that
  // back.
  model->onOpen("shareUrl(assetId)", "shares a photo by a web link, and returns the link",
                [catalog](std::string assetId) {
                  // The last argument asks for the caption too. It is the only difference from
                  // shareUrlAndCaption below.
                  return AnyPromise(TalLoupeModel::shareUrlRecordP(*catalog, assetId, false));
                });
  model->onOpen("shareUrlAndCaption(assetId)",
                "shares a photo by a web link, and returns the link and the caption",
                [catalog](std::string assetId) {
                  return AnyPromise(TalLoupeModel::shareUrlRecordP(*catalog, assetId, true));
                });
  model->onOpen("unshareAsset(assetId)", "stops sharing a photo by a web link",
                [catalog](std::string assetId) { return unshareP(*catalog, assetId); });
  model->onOpen("newUserSetup", "the first screen for new users",
                [catalog] { return newUserSetup(catalog); });
  // The promise stays open as long as no update is required, so a screen must not wait for it
  // before it shows anything.
  model->onOpen("storeLink", "returns where to get an update, as soon as the service requires one",
                [catalog] { return AnyPromise(ZuCatErrors::storeLinkP(*catalog)); });
  // Gets the model with all its entries in place, so new entries belong above this call.
  failOnceClosed(*model, catalog);
  return model;
}

}  // namespace talvo
