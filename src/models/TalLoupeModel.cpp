/*
 * Builds the model behind the screen of a single photo. `make` joins behaviors from the catalog's
 * modules into one table of live fields, then `addPhotoChanges` adds events that modify the photo
 * and `addPhotoActions` adds what is made on demand, such as comments, copies and links. Failures
 * reach the user in two ways: `TalErrors` posts a message while the promise passes by, or the
 * result itself carries a translated text, as in `canDevelopP` and `streamingPlaybackP`. The
 * photo's data stays in the catalog; the functions here keep no state between calls.
 */
#include "models/TalLoupeModel.h"

#include "catalog/ZuCatAbuse.h"
#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCaptions.h"
#include "catalog/ZuCatDeletion.h"
#include "catalog/ZuCatFavorites.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuCatSharing.h"
#include "catalog/ZuCatUsers.h"
#include "core/HxUnknown.h"
#include "documents/AssetFields.h"
#include "import/ZuCatImport.h"
#include "media/HxZuRenditionServer.h"
#include "media/ZuCatOriginals.h"
#include "models/Combine.h"
#include "models/PhotoChanges.h"
#include "models/TalComments.h"
#include "models/TalDevelopModel.h"
#include "models/TalPhotoActions.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/HxZString.h"
#include "transfers/HxZuVideoAuth.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

using HxZString::fromZString;

/// Resolves with the promise's data, or an absent value if it fails. For data that the screen
/// doesn't need.
Promise<Value> ifKnownP(AnyPromise promise) {
  // `settled` delivers a failure as an outcome, where a plain wait would pass it on to the caller
  // and end the caller's work too. If the promise has several values, the first is kept.
  const Outcome outcome = co_await settled(promise);
  co_return outcome.isData() ? outcome[0] : Value();
}

/// Resolves with a message that the original hasn't been uploaded yet, and from which device if
/// that is known.
Promise<std::string> waitingForP(Catalog& catalog, std::string assetId, const char* withDevice,
                                 const char* withoutDevice) {
  // A failed lookup and an unknown device lead to the same text, the one without a name. Otherwise
  // the device takes the place of ^1. Both texts come from the caller, since developing and
  // duplicating word them differently.
  const Value device = co_await ifKnownP(ZuCatImport::getImportDeviceForPhotoP(catalog, assetId));
  co_return device.isText() ? fromZString(withDevice, device) : fromZString(withoutDevice);
}

/// Resolves with {true}, or with {false, reason for the user}.
Promise<Table> canDevelopP(Catalog& catalog, std::string assetId) {
  // The upload is checked before the file type, because a photo without its original can't be
  // developed whatever its type is.
  const Outcome available = co_await settled(ZuCatOriginals::originalAvailableP(catalog, assetId));
  // A failed check says nothing about the photo, so it becomes an error that invites another try,
  // not a {false, reason}.
  if (!available.isData())
    co_return Outcome::error(fromZString(
        "$$$/LoupeView/OriginalError=An error occurred while fetching your photo. Please try again."));
  // Anything but a plain true counts as not uploaded, including an absent value.
  if (available[0] != true)
    co_return Table::list(
        {false,
         co_await waitingForP(
             catalog, assetId,
             "$$$/LoupeView/OriginalRequiredAlert/DevelopMessageWithDevice=Before you can develop this photo, Talvo needs to finish uploading the original from ^1. Make sure Talvo is open on that device to complete the upload.",
             "$$$/LoupeView/OriginalRequiredAlert/DevelopMessageNoDevice=Before you can develop this photo, Talvo needs to finish uploading the original from the device it was imported on. Make sure Talvo is open on that device to complete the upload.")});
  // The reason matters just when the answer is no. "unsupportedFileType" gets its own text, which
  // suggests a newer version; other reasons share the general one.
  const auto [can, reason] = co_await ZuCatPhotoInfo::canDevelopP(catalog, assetId);
  if (can) co_return Table::list({true});
  co_return Table::list(
      {false,
       reason == "unsupportedFileType"
           ? fromZString(
                 "$$$/LoupeView/OriginalUnsupportedFileType/DevelopMessage=This file cannot be developed with this version of Talvo.  Check for a newer version of Talvo to make adjustments to this file.")
           : fromZString(
                 "$$$/LoupeView/OriginalCantBeDeveloped/NotSureWhy/DevelopMessage=This file cannot be developed.")});
}

struct Byline {
  // `users` is the library's list of users, `importer` the id of the one who added the photo. Both
  // can be absent while they load.
  Value users, importer;
};
/// Returns a text such as "By: Ann Example". Absent if the library has only one user.
Value bylineOf(const Byline& now) {
  // Also absent until both parts are known, so the screen doesn't show "Unknown" for a moment
  // while the users load.
  if (!now.users.isTable() || !now.importer.isText() || now.users.table().length() <= 1) return {};
  // A user who is found but has no name gives no byline at all.
  for (const Value& user : now.users.table().items())
    if (user.table()["_id"] == now.importer)
      return user.table()["full_name"].isText()
                 ? Value(fromZString(Table{{1, "$$$/Loupe/Byline/ByName=By: {userFullName}"},
                                           {"userFullName", user.table()["full_name"]}}))
                 : Value();
  // Reached if the importer isn't among the users: with users "a" and "b" and the importer "c",
  // the text is "By: Unknown".
  return fromZString("$$$/Loupe/Byline/Unknown=By: Unknown");
}

HxZuVideoAuth::Video videoOf(const Ref<Catalog>& catalog, const std::string& assetId) {
  // Gathers what the video functions need to find a video. The lambda holds its own reference to
  // the catalog, since it can be called after this function has returned.
  return {.assetId = assetId,
          .zuUser = Ref(&catalog->zuUser()),
          .docStore = Ref(&catalog->docStore()),
          .originalDataPathP = [catalog](const std::string& id) {
            // Looks for the original on this device, so that a local copy can be found.
            return ZuCatOriginals::originalDataPathP(*catalog, id, PhotoFiles::Where::onDevice)
                .pathP->mapDataP([](Value path) {
                  // A path that isn't a text becomes an empty optional, which is a normal answer
                  // and not an error.
                  return path.isText() ? std::optional(path.toText()) : std::nullopt;
                });
          }};
}

/// Tells the user why the photo can't be copied: it was deleted, or its original hasn't been
/// uploaded yet.
Running<void> refuseCopyP(Catalog& catalog, std::string assetId) {
  // Deletion comes first: for a deleted photo, the advice to wait for an upload would be wrong.
  // `reportIfDeletedP` tells the user itself, so nothing is left to do here.
  if (co_await PhotoChanges::reportIfDeletedP(catalog, assetId)) co_return;
  const std::string message = co_await waitingForP(
      catalog, assetId,
      "$$$/LoupeView/OriginalRequiredAlert/DuplicateMessageWithDevice=Before you can duplicate this photo, Talvo needs to finish uploading the original from ^1. Make sure Talvo is open on that device to complete the upload.",
      "$$$/LoupeView/OriginalRequiredAlert/DuplicateMessageNoDevice=Before you can duplicate this photo, Talvo needs to finish uploading the original from the device it was imported on. Make sure Talvo is open on that device to complete the upload.");
  TalErrors::post({.title = fromZString(
                       "$$$/LoupeView/OriginalRequiredAlert/DuplicateTitle=Can't duplicate yet"),
                   .message = message});
}

// Copies the photo if its original has been uploaded. If not, the caller gets the error
// "noOriginal", and the user gets an explanation from `refuseCopyP`.
Running<std::string> duplicateP(Catalog& catalog, std::string assetId,
                                std::optional<std::string> albumId) {
  const Outcome available = co_await settled(ZuCatOriginals::originalAvailableP(catalog, assetId));
  // A failed check is handled like an original that isn't there, since copying needs a clear yes.
  if (!available.isData() || available[0] != true) {
    // Not awaited: the message needs further requests, and the caller shouldn't wait for them to
    // learn that there is no copy.
    refuseCopyP(catalog, assetId);
    co_return Outcome::error("noOriginal");
  }
  // The general error message is attached to the copying alone. The refusal above has its own
  // message, so the user doesn't see two.
  co_return PhotoChanges::copyP(catalog, assetId, albumId)
      ->observeP(TalErrors::postOnError(
          {.title = fromZString("$$$/LoupeView/MoreActions/DuplicateAlert/Title=Duplication error"),
           .message = fromZString(
               "$$$/LoupeView/MoreActions/DuplicateAlert/Message=Failed to duplicate photo.")}));
}

/// Resolves with a JPEG of the photo and its caption.
Promise<Table> previewAndCaptionP(Catalog& catalog, std::string assetId) {
  // The caption is a bonus: if it can't be read, it is absent and the photo is still shared. If
  // the JPEG fails, the whole result fails.
  const Value caption = co_await ifKnownP(ZuCatCaptions::getAssetCaptionP(catalog, assetId));
  const Value data = co_await TalPhotoActions::jpegToShareP(catalog, assetId);
  co_return Table{{"data", data}, {"caption", caption}};
}

/// Saves the photo as a file, on devices where `savingKind` says so: in the folder that the host
/// names, or else in the user's pictures folder.
Running<> saveP(Catalog& catalog, const std::string& assetId,
                const std::optional<std::string>& folder, bool asTaken) {
  // Uses the export for several photos with a list of one. `asTaken` selects between the photo
  // without its edits and the one with them.
  return LkExportJpegService::exportMultiplePhotosP(
             catalog, Table::list({assetId}),
             folder ? *folder : LkPathUtils::getStandardFilePath("pictures"),
             TalPhotoActions::savingKind(asTaken))
      .resultP
      ->mapDataP([](Value tally) {
        // The export can resolve without having saved the photo, so the tally decides: `completed`
        // must be 1. With 0, the result turns into the error "not_completed", and because this
        // step comes before `postOnError`, the user is told.
        const bool isSaved = tally.isTable() && tally.table()["completed"] == 1;
        return isSaved ? Outcome::data(tally) : Outcome::error("not_completed");
      })
      ->observeP(TalErrors::postOnError(
          {.title = fromZString("$$$/LoupeView/MoreActions/SaveToCameraAlert/Title=Save error"),
           .message = fromZString(
               "$$$/LoupeView/MoreActions/SaveToCameraAlert/Message=Failed to save photo.")}))
      ->runUntilDoneP();
}

// Serves both the event "disableSharing" and the action "unshare", so their error message is the
// same.
Running<void> unshareP(Catalog& catalog, const std::string& assetId) {
  return ZuCatSharing::unshareAssetAndWaitP(catalog, assetId)
      ->observeP(TalErrors::postOnError(
          {.title = fromZString("$$$/AssetUnshare/Error/Title=Couldn^}t Stop Sharing"),
           .message = fromZString(
               "$$$/AssetUnshare/Error/Message=Something went wrong disabling sharing. Please check your network connection or try again later.")}));
}

// Registers the events that modify the photo. The lambdas copy the catalog's reference and the
// ids, because they run long after this function has returned.
void addPhotoChanges(HxModel& model, const Ref<Catalog>& catalog, const std::string& assetId,
                     const std::optional<std::string>& albumId) {
  PhotoChanges::addToggleFavoriteEvent(model, catalog, assetId);
  model.onEvent("removeAssetFromAlbum", "removes the photo from its album, not the library", [=] {
    // The host can avoid this error: the field `canRemove` is false in just this case.
    if (!albumId) throw Error("The photo wasn't opened from an album");
    return ZuCatAlbums::removeAssetsFromAlbumP(*catalog, *albumId, Table::list({assetId}))
        ->observeP(&PhotoChanges::reportIfUnsaved);
  });
  model.onEvent("deleteAssetFromLibrary", "deletes the photo",
                [=] { return PhotoChanges::deleteP(*catalog, Table::list({assetId})); });
  model.onEvent("setCaption(text)", "sets the caption; an empty text removes it",
                [=](std::optional<std::string> text) {
                  // An absent text is passed on as an empty one, so it removes the caption as
                  // well.
                  return ZuCatCaptions::setAssetCaptionP(*catalog, assetId, text.value_or(""))
                      ->observeP(PhotoChanges::reportIfLost(catalog, assetId));
                });
  model.onEvent("disableSharing", "stops sharing the photo by a web link",
                [=] { return unshareP(*catalog, assetId); });
}

// Registers what the host gets by opening a part of the model. Nothing is requested until then, so
// showing a photo doesn't cost a link, a copy or a JPEG.
void addPhotoActions(HxModel& model, const Ref<Catalog>& catalog, const std::string& assetId,
                     const std::optional<std::string>& albumId) {
  model.onOpen("comments", "the photo's comments, and who likes it",
               [=] { return TalComments::makeModel(catalog, assetId, albumId); });
  model.onOpen("develop", "for editing the photo",
               [=] { return TalDevelopModel::make(catalog, assetId, albumId); });
  // The copy goes to the album that the photo was opened from, if any, since `albumId` is passed
  // along.
  model.onOpen("duplicateAsset", "copies the photo; returns the copy's id",
               [=] { return duplicateP(*catalog, assetId, albumId); });
  model.onOpen("saveToCameraRoll(folder)",
               "saves the photo with its edits, in the folder or among your pictures",
               [=](std::optional<std::string> folder) {
                 return saveP(*catalog, assetId, folder, /*asTaken=*/false);
               });
  model.onOpen("saveOriginalToCameraRoll(folder)",
               "saves the photo without its edits, in the folder or among your pictures",
               [=](std::optional<std::string> folder) {
                 return saveP(*catalog, assetId, folder, /*asTaken=*/true);
               });
  model.onOpen("reportAbuseUrl", "returns the web page for reporting abuse", [=] {
    return AnyPromise(
        ZuCatAbuse::abuseReportingUrlP(*catalog, assetId, "preview")
            ->observeP(TalErrors::postOnError(
                {.title = fromZString(
                     "$$$/LoupeView/MoreActions/AbuseReportingAlert/Title=Service unavailable"),
                 .message = fromZString(
                     "$$$/LoupeView/MoreActions/AbuseReportingAlert/Message=Unable to contact the service.  Please check your network connection and try again.")})));
  });
  model.onOpen("shareUrl", "shares the photo by a web link, and returns the link",
               [=] { return AnyPromise(TalLoupeModel::assetShareUrlP(catalog, assetId)); });
  model.onOpen(
      "shareUrlAndCaption", "shares the photo by a web link, and returns the link and the caption",
      [=] {
        return AnyPromise(TalLoupeModel::shareUrlRecordP(*catalog, assetId, /*withCaption=*/true));
      });
  model.onOpen("shareDataAndCaption", "returns the photo as a JPEG to share, with its caption",
               [=] { return AnyPromise(previewAndCaptionP(*catalog, assetId)); });
  // Returns the promise of the unsharing, so the host can wait for it before it goes on.
  model.onOpen("unshare", "stops sharing the photo by a web link, and waits until that is done",
               [=] { return unshareP(*catalog, assetId); });
}

}  // namespace

// Creates the link, or gets the one that exists, and resolves with the address and whether the
// photo was already shared. A failure is posted to the user here, so callers needn't do it.
Promise<Value, bool> TalLoupeModel::assetShareUrlP(const Ref<Catalog>& catalog,
                                                   const std::string& assetId) {
  return Promise<Value, bool>(AnyPromise(
      ZuCatSharing::createSharedAssetUrlP(*catalog, assetId)
          ->mapDataP([](const std::string&, const Value& url, bool isNew) {
            // The service's flag says that the link is new, while the result says the opposite: a
            // new link gives false.
            return Outcome::data(url, !isNew);
          })
          ->observeP(TalErrors::postOnError(
              {.title = fromZString("$$$/AssetShare/Error/Title=Couldn^}t Share"),
               .message = fromZString(
                   "$$$/AssetShare/Error/Message=Something went wrong enabling sharing for this item. Please check your network connection or try again later.")}))));
}

Promise<Table> TalLoupeModel::shareUrlRecordP(Catalog& catalog, std::string assetId,
                                              bool withCaption) {
  // The record is filled step by step. The caption is read before the photo is shared, and a
  // caption that can't be read doesn't prevent the sharing.
  Table record;
  if (withCaption)
    record.set("caption", co_await ifKnownP(ZuCatCaptions::getAssetCaptionP(catalog, assetId)));
  // If sharing fails, the coroutine ends here with that error and no partial record is returned.
  const auto [url, wasShared] = co_await assetShareUrlP(Ref(&catalog), assetId);
  record.set("shareUrl", url);
  record.set("wasAlreadyShared", wasShared);
  co_return record;
}

// Gets what a player needs to stream the video. Known error codes are replaced by texts that can
// be shown to the user as they are.
AnyPromise TalLoupeModel::streamingPlaybackP(const Ref<Catalog>& catalog,
                                             const std::string& assetId) {
  return HxZuVideoAuth::getStreamingPlaybackAuthInfoP(videoOf(catalog, assetId))
      ->mapP([](const Outcome& outcome) -> Resolution {
        // `mapP` sees every outcome, unlike `mapDataP`, so data and cancellation have to be passed
        // on unchanged.
        if (!outcome.isError()) return outcome;
        const std::string reason = outcome.message();
        if (reason == "no_hls")
          return Outcome::error(fromZString(
              "$$$/Library/Loupe/Video/Play/CantPlayNoHlsStream=Sorry, this video is still processing and cannot be played yet.  Try again later."));
        if (reason == "missing_original")
          return Outcome::error(fromZString(
              "$$$/Library/Loupe/Video/Play/CantPlayNoOriginal=Sorry, this video has not finished uploading.  Try again later."));
        if (reason == "not_authorized")
          return Outcome::error(fromZString(
              "$$$/Library/Loupe/Video/Play/NotAuthorized=Access forbidden due to copyright."));
        // The second value of this error is the service's code. With 503 the text ends in "(error
        // code 503)."; without a code, -1 is shown.
        if (reason == "unknown_code")
          return Outcome::error(fromZString(
              "$$$/Library/Loupe/Video/Play/unknown_code=An error occurred (error code ^1).",
              outcome[1].isAbsent() ? Value("-1") : outcome[1]));
        // An error that isn't listed keeps its original message, so no detail is lost.
        return outcome;
      });
}

Ref<HxModel> TalLoupeModel::make(const Ref<Catalog>& catalog, const std::string& assetId,
                                 const std::optional<std::string>& albumId) {
  // Called twice below, for the byline and for `canReportAbuse`, so that each field has a behavior
  // of its own. The capture by reference is enough because both calls happen before `make`
  // returns.
  auto importerB = [&] {
    return ZuCatPhotoInfo::photoInfoB(*catalog, assetId)->closingMapB([](const Value& info) {
      // Info that isn't there yet is read as an empty table, so the importer is absent too.
      const Table photo = info.tableOrEmpty();
      return Value(AssetFields::importedBy.in(photo));
    });
  };
  // The namespace is spelled out because plain `make` would find this very function. `canDevelop`
  // comes from a promise and is worked out once for each model, while fields such as `isShared`
  // follow the catalog. `canDelete` is false until the answer is known, so the host doesn't offer
  // a deletion too early. `caption` and `captionText` hold the same text.
  auto model = talvo::make<HxModel>(LkReactive::tableB(Table{
      {"preview", HxZuRenditionServer::of(*catalog).previewB(assetId)},
      {"canFavorite", true},
      {"isMyFavorite", ZuCatFavorites::isMyFavoriteB(*catalog, assetId)},
      {"favoriteCount", ZuCatFavorites::countFavoritesB(*catalog, assetId)},
      {"displayFavoriteCount", TalComments::displayFavoriteCountB(*catalog, assetId)},
      {"canComment", true},
      {"commentCount", TalComments::numberOfCommentsB(*catalog, albumId, assetId)},
      {"hasMyComment", TalComments::hasMyCommentB(*catalog, albumId, assetId)},
      {"canCaption", true},
      {"captionText", ZuCatCaptions::getAssetCaptionB(*catalog, assetId)},
      {"caption", ZuCatCaptions::getAssetCaptionB(*catalog, assetId)},
      {"canDevelop", LkReactivePromiseBridge::promiseToBehavior(canDevelopP(*catalog, assetId))},
      {"isReadyToPlayVideo", HxZuVideoAuth::isReadyToPlayB(videoOf(catalog, assetId))},
      {"canDelete", ZuCatDeletion::canDeletePhotosB(*catalog, Table::list({assetId}))
                        ->filterB(&HxUnknown::isKnown, {false})},
      {"canRemove", albumId.has_value()},
      {"isShared", ZuCatSharing::isAssetSharedB(*catalog, assetId)},
      {"byline", combineB(&bylineOf, {{&Byline::users, ZuCatUsers::catalogUsersB(*catalog)},
                                      {&Byline::importer, importerB()}})},
      {"canReportAbuse", importerB()->closingMapB([userId = catalog->zuUserId()](Value importer) {
         // Compares the importer with the user of this catalog, whose id was copied when the model
         // was made. For the user's own photos there is nothing to report.
         return importer != userId;
       })}}));
  addPhotoChanges(*model, catalog, assetId, albumId);
  addPhotoActions(*model, catalog, assetId, albumId);
  return model;
}

}  // namespace talvo
