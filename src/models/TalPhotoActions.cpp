/*
 * Builds the models behind the actions on selected photos: exporting, sharing, deleting, adding to
 * albums and removing an event. A model joins a table of values with events that start work in the
 * catalogue, and the outcome comes back through a variable or promise in that table, or through
 * the promise that the event returns. The helpers at the top do the work that takes several steps,
 * and the models wrap them. Making the export, sharing or deletion model starts work at once,
 * whereas the album models wait for an event.
 */
#include "models/TalPhotoActions.h"

#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCaptions.h"
#include "catalog/ZuCatDeletion.h"
#include "catalog/ZuCatEvents.h"
#include "catalog/ZuCatSelection.h"
#include "catalog/ZuCatSharing.h"
#include "catalog/ZuCatSyncStatus.h"
#include "core/HxUnknown.h"
#include "import/ImportMessages.h"
#include "media/HxZuRenditionServer.h"
#include "models/AlbumErrors.h"
#include "models/Combine.h"
#include "models/PhotoChanges.h"
#include "models/TalAlbumsModel.h"
#include "models/TalZuImportService.h"
#include "platform/HxPlatformInfo.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/HxZString.h"
#include "util/LkPathUtils.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using HxZString::fromZString;

/// Returns the message for an export that didn't save all photos. The outcome has its tally and a
/// reason, or only a reason.
std::string unsavedText(const Outcome& outcome) {
  // With a tally in front, the reason is the second value; without one, it is the first. The tally
  // is then empty and all its counts are 0.
  const Table tally = outcome[0].tableOrEmpty();
  const Value& reason = outcome[outcome[0].isTable() ? 1 : 0];
  // A missing field, or one that isn't a number, counts as 0, and `add` writes no line for 0.
  auto count = [&](const char* field) {
    return tally[field].isNumber() ? static_cast<int>(tally[field].number()) : 0;
  };
  std::vector<std::string> lines;
  auto add = [&](int number, const char* one, const char* several) {
    if (number > 0) lines.push_back(fromZString(number == 1 ? one : several, number));
  };
  // The lines about the reason come before the counts. For example, a tally of 3 `completed` and 1
  // `networkError` with the reason "Cancelled" gives three lines: canceled, 3 photos saved, 1
  // photo not saved for lack of a network.
  if (reason == "NoAccess")
    lines.push_back(fromZString(
        "$$$/Tumblevane/MultiSelectSaveFinishedAlert/NoAccessMessage=Save to Camera Roll could not be completed because this library is no longer accessible."));
  if (reason == "Cancelled")
    lines.push_back(fromZString(
        "$$$/Tumblevane/MultiSelectSaveFinishedAlert/CancelledMessage=Save to Camera Roll canceled."));
  if (reason == "another_export_in_progress")
    lines.push_back(fromZString(
        "$$$/Tumblevane/MultiSelectSaveFinishedAlert/another_export_in_progress=An internal error has occurred."));
  add(count("completed"),
      "$$$/Tumblevane/MultiSelectSaveFinishedAlert/SingleCompleted=Saved ^1 photo successfully.",
      "$$$/Tumblevane/MultiSelectSaveFinishedAlert/MultiCompleted=Saved ^1 photos successfully.");
  add(count("networkError"),
      "$$$/Tumblevane/MultiSelectSaveFinishedAlert/SingleNetworkError=Could not save ^1 photo because a network connection is not available.",
      "$$$/Tumblevane/MultiSelectSaveFinishedAlert/MultiNetworkError=Could not save ^1 photos because a network connection is not available.");
  // Four causes share one line, so their counts are added up first: 1 `deleted` and 2 `deviceFull`
  // read as 3 photos.
  add(count("miscError") + count("originalUnavailable") + count("deleted") + count("deviceFull"),
      "$$$/Tumblevane/MultiSelectSaveFinishedAlert/SingleMiscError=Could not save ^1 photo because an error occurred.",
      "$$$/Tumblevane/MultiSelectSaveFinishedAlert/MultiMiscError=Could not save ^1 photos because an error occurred.");
  // A reason that isn't handled above, with no counts, would otherwise leave the user with an
  // empty message.
  if (lines.empty())
    lines.push_back(fromZString(
        "$$$/Tumblevane/MultiSelectSaveFinishedAlert/UnknownError=An unknown error has occurred."));
  return LkStringUtils::join(lines, "\n");
}

/// Resolves with a table of records by photo id, each with a JPEG and the caption.
Promise<Table> readyToShareP(Ref<Catalog> catalog, Table assetIds, Variable<double> progress) {
  constexpr double kCaptionsAtATime = 20, kPreviewsAtATime = 10;
  auto captionP = [catalog](std::string id) {
    return ZuCatCaptions::getAssetCaptionP(*catalog, id);
  };
  // The count is behind a shared pointer because previews are made several at a time, and all
  // their callbacks must add to the same number. Only previews that succeed move the progress, and
  // captions don't: with 4 photos, the first finished preview sets it to 0.25.
  auto previewP = [=, done = std::make_shared<double>(0)](std::string id) {
    return TalPhotoActions::jpegToShareP(*catalog, id)->observeP([=](const Outcome& outcome) {
      if (outcome.isData()) progress.set(++*done / static_cast<double>(assetIds.length()));
    });
  };
  const Table read = co_await LkPromises::tableP(
      {{"captions", LkPromises::mapArrayP(captionP, assetIds, kCaptionsAtATime)},
       {"previews", LkPromises::mapArrayP(previewP, assetIds, kPreviewsAtATime)}});
  const Table captions = read["captions"].table(), previews = read["previews"].table();
  Table result;
  // Tables count from 1. Captions and previews are matched to their photo by position alone, so
  // both lists must keep the order of `assetIds`.
  for (size_t i = 1; i <= assetIds.length(); i++)
    result.set(assetIds[i], Table{{"preview", previews[i]}, {"caption", captions[i]}});
  co_return result;
}

// Creates the album under the trimmed name, then adds the photos, and resolves with the album's
// id. A name of nothing but spaces ends with "InvalidName" before the catalogue is touched.
Running<std::string> createAlbumP(Catalog& catalog, std::string name, Table assetIds) {
  const std::string trimmed = LkStringUtils::trim(name);
  if (trimmed.empty()) co_return Outcome::error("InvalidName");
  const std::string album =
      co_await ZuCatAlbums::createAlbumP(catalog, trimmed)
          ->observeP([trimmed](const Outcome& created) {
            // Only a name that is already taken gets a message here; other outcomes pass without
            // one.
            if (!created.isError() || created.message() != "NameExists") return;
            TalErrors::post(
                {.title = fromZString(
                     "$$$/Tumblevane/AddPhotosToNewAlbum/AlbumExistsError/Title=Album Already Exists"),
                 .message = fromZString(
                     "$$$/Tumblevane/AddPhotosToNewAlbum/AlbumExistsError/Message=An album named ^1 already exists.",
                     trimmed)});
          });
  // This has to come second, as it needs the id that creating the album returns.
  co_await ZuCatAlbums::addAssetsToAlbumP(catalog, album, assetIds);
  co_return album;
}

/// Shares an album and resolves with its web address.
Promise<Value> shareAlbumP(Catalog& catalog, std::string albumId) {
  // Sharing is awaited before the address is requested, because the address belongs to the shared
  // album.
  co_await ZuCatSharing::shareAlbumP(catalog, albumId);
  co_return ZuCatSharing::sharedAlbumUrlP(catalog, albumId, ZuCatSharing::Link::onceThere);
}

}  // namespace

LkExportJpegService::Kind TalPhotoActions::savingKind(bool asTaken) {
  using LkExportJpegService::Kind;
  const auto& platform = HxPlatformInfo::current();
  // An Android phone fails this test and gets the file kinds, as a computer does. With `asTaken`
  // false, that is `photo` there and `saveEditedPhotos` on other phones and tablets.
  if ((platform.isPhone || platform.isTablet) && !platform.isAndroid)
    return asTaken ? Kind::saveOriginals : Kind::saveEditedPhotos;
  return asTaken ? Kind::original : Kind::photo;
}

Ref<HxModel> TalPhotoActions::photoExporting(const Ref<Catalog>& catalog, const Table& assetIds) {
  auto [result, progress, fileName] = LkExportJpegService::exportMultiplePhotosP(
      *catalog, assetIds, LkPathUtils::getStandardFilePath("pictures"),
      savingKind(/*asTaken=*/false), &LkExportJpegService::resumeMultipleExport);
  // The model doesn't show the name of the current file, so this behaviour is closed right away.
  fileName->close();
  // An outcome with data isn't enough: its `completed` must equal the number of photos requested.
  // If 4 of 5 were saved, the result is an error with the text from `unsavedText`. With no photos
  // requested, any data counts as success.
  auto shown = result->mapP([wanted = assetIds.length()](const Outcome& outcome) {
    const bool areSaved =
        outcome.isData() && (wanted == 0 || outcome[0].tableOrEmpty()["completed"] == wanted);
    return areSaved ? Outcome::data(true) : Outcome::error(unsavedText(outcome));
  });
  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"progress", progress},
            {"result", LkReactivePromiseBridge::promiseToBehavior(shown->runUntilDoneP())}}));
  model->onEvent("cancelExport", "stops after the photo that is being saved",
                 [] { LkExportJpegService::cancelMultipleExport(); });
  return model;
}

Ref<HxModel> TalPhotoActions::photoSharing(const Ref<Catalog>& catalog, const Table& assetIds) {
  // `readyToShareP` writes to this variable while the model shows it, so both must hold the same
  // one.
  const Variable<double> progress(0);
  const Behavior<Table> shown =
      LkReactivePromiseBridge::promiseToBehavior(readyToShareP(catalog, assetIds, progress));
  auto model = make<HxModel>(LkReactive::tableB(Table{{"progress", progress}, {"result", shown}}));
  // The event closes the very behaviour that the model shows as `result`.
  model->onEvent("cancelSharing", "stops preparing the photos", [shown] { shown->close(); });
  return model;
}

Promise<Value> TalPhotoActions::jpegToShareP(Catalog& catalog, std::string assetId) {
  const Value jpeg = co_await HxZuRenditionServer::of(catalog).encodedPreviewP(assetId);
  // A missing preview is turned into an error, so that callers either get a JPEG or a failure and
  // needn't check for an absent value. The progress in `readyToShareP` relies on this, since it
  // counts every outcome with data.
  if (jpeg.isAbsent()) co_await Outcome::error("The photo has no preview");
  co_return jpeg;
}

Promise<bool> TalPhotoActions::hasOngoingCatalogWorkP(Catalog& catalog) {
  struct Source {
    Value isUploading, imports;
  };
  // While the import state is unknown, the value is absent, which the promise below doesn't accept
  // as an answer. A table means that an import is reporting progress, so the answer is true
  // whatever the uploads do. Otherwise the upload state decides.
  const Behavior<Value> work = combineB(
      [](const Source& now) {
        if (HxUnknown::isUnknown(now.imports)) return Value();
        return now.imports.isTable() ? Value(true) : now.isUploading;
      },
      {{&Source::isUploading, ZuCatSyncStatus::isUploadingToZuB(catalog)},
       {&Source::imports, TalZuImportService::importWorker().requestB(ImportMessages::progressB(),
                                                                      {HxUnknown::value()})}});
  // Doesn't resolve until the answer is known, because users who sign out need a reliable one.
  return Promise<bool>(LkReactivePromiseBridge::behaviorToPromise(work, [](const Value& isOngoing) {
                         // False is a valid answer too, so the test is for absence and not for
                         // truth. Once the promise is done, `work` is closed, as nothing else
                         // reads it.
                         return !isOngoing.isAbsent();
                       })->observeP([work](const Outcome&) { work->close(); }));
}

Ref<HxModel> TalPhotoActions::photoDeletion(const Ref<Catalog>& catalog,
                                            std::optional<size_t> limit) {
  // The ids are read first because clearing needs to be told which photos to deselect. This runs
  // on its own, and the model is returned without waiting for it.
  ZuCatSelection::getSelectedPhotosP(*catalog)
      ->mapDataP(
          [catalog](Table ids) { return ZuCatSelection::clearSelectedPhotosP(*catalog, ids); })
      ->runUntilDone();
  const Variable<Table> assets{Table()};
  const Variable<std::optional<std::string>> result;
  // Each new set of photos switches to a new check for those ids. Without a `limit` from the
  // caller, 50 is used.
  auto canDelete = assets->mapSwitchB([=](const Table& ids) {
    return ZuCatDeletion::canDeletePhotosB(*catalog, ids, limit.value_or(50));
  });
  // Unknown answers are filtered out and the field starts as false, so deletion isn't offered
  // before the catalogue has answered.
  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"canDelete", canDelete->filterB(&HxUnknown::isKnown, {false})->toBooleanB()},
            {"result", result}}));
  // An event without ids is treated as an empty selection.
  model->onEvent("setAssets(assetIds)", "tells Talvo which photos are selected",
                 [assets](std::optional<Table> ids) { assets.set(ids.value_or(Table())); });
  // Deletes the ids passed with this event, not those from "setAssets", which serve only
  // `canDelete`.
  model->onEvent("deleteAssets(assetIds)", "deletes photos", [=](const Table& ids) {
    return PhotoChanges::deleteP(*catalog, ids)->observeP([result](const Outcome& outcome) {
      result.set(std::string(outcome.status()));
    });
  });
  return model;
}

Ref<HxModel> TalPhotoActions::photoAddToNewAlbum(const Ref<Catalog>& catalog) {
  auto model = make<HxModel>(
      LkReactive::tableB(Table{{"existingAlbumNames", TalAlbumsModel::albumNamesB(*catalog)}}));
  // The id that this returns is what the two events below take, so a screen creates the album
  // before it shares it or opens its settings.
  model->onOpen(
      "createAlbum(name, assetIds)", "creates an album with these photos, and returns its id",
      [catalog](std::string name, Table ids) { return createAlbumP(*catalog, name, ids); });
  model->onOpen("shareAlbum(albumId)", "shares an album by a web link, and returns the link",
                [catalog](std::string albumId) {
                  return AnyPromise(shareAlbumP(*catalog, albumId)
                                        ->observeP(AlbumErrors::reportIfError_enableSharing(
                                            AlbumErrors::Generation::classic)));
                });
  model->onOpen("albumSettingsViewModel(albumId)",
                "an album's settings: its name, web link and deletion",
                [catalog](std::string albumId) {
                  return TalAlbumsModel::makeAlbumsSettingsViewModel(catalog, albumId);
                });
  return model;
}

Ref<HxModel> TalPhotoActions::photoAddToExistingAlbum(const Ref<Catalog>& catalog,
                                                      const Table& assetIds) {
  constexpr size_t kMostPreviews = 2;
  const size_t count = assetIds.length();
  Table previews;
  // The bound keeps the loop within the list when fewer than two photos are selected. For 12
  // photos, `previews` has `preview1` and `preview2`, `previewCount` is 2 and the description says
  // "12 Photos"; for none, `previews` stays empty.
  for (size_t i = 1; i <= std::min(count, kMostPreviews); i++)
    previews.set("preview" + std::to_string(i),
                 HxZuRenditionServer::of(*catalog).thumbnailB(assetIds[i].text()));
  auto model = make<HxModel>(LkReactive::tableB(Table{
      {"previews", previews},
      {"previewCount", std::min(count, kMostPreviews)},
      {"previewDescription",
       count == 1
           ? fromZString("$$$/Library/Actions/AddToAlbum/AddPickerLabelSingular=^1 Photo", count)
           : fromZString("$$$/Library/Actions/AddToAlbum/AddPickerLabel=^1 Photos", count)}}));
  // The photos are fixed when the model is made, and the event supplies only the album.
  model->onEvent("addToAlbum(albumId)", "adds the photos to the album",
                 [=](std::string_view albumId) {
                   return TalAlbumsModel::addToAlbumP(catalog, albumId, assetIds);
                 });
  return model;
}

Ref<HxModel> TalPhotoActions::removeEventName(const Ref<Catalog>& catalog) {
  // There is no state to show here, so the value is a constant and the model exists for its event.
  auto model = make<HxModel>(LkReactive::constantB({1}));
  model->onEvent(
      "removeEventName(assetIds)", "removes photos from their event",
      [catalog](const Table& assetIds) {
        return ZuCatEvents::removeEventFromPhotosP(*catalog, assetIds)
            ->observeP(TalErrors::postOnError(
                {.title = fromZString("$$$/Tumblevane/RemoveEvent/ErrorTitle=Error Removing Event"),
                 .message = fromZString(
                     "$$$/Tumblevane/RemoveEvent/ErrorMessage=There was an error while trying to remove the event.")}));
      });
  return model;
}

}  // namespace talvo
