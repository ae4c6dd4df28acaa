/*
 * Reduces the errors, conflicts and transfers of a catalog to one status in `overallB`, from which
 * the bar, the sheet and the button are derived. Each public function builds its own model on that
 * status and adds what it needs, such as the owner or the progress of imports. From the sheet the
 * path leads to the list of conflicted photos and on to the model that resolves one of them. Apart
 * from the flag in `resolutionModel`, no state is kept here: everything else is computed again
 * from its sources.
 */
#include "models/TalStatusModel.h"

#include "catalog/CollectionId.h"
#include "catalog/ZuCatCollections.h"
#include "catalog/ZuCatConflicts.h"
#include "catalog/ZuCatErrors.h"
#include "catalog/ZuCatSyncStatus.h"
#include "catalog/ZuCatUsers.h"
#include "media/HxZuRenditionServer.h"
#include "models/AssetList.h"
#include "models/Combine.h"
#include "models/TalZuImportService.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/HxZString.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"

namespace talvo {

namespace {

using HxZString::fromZString;

/// Returns whether the device's disk is too full to download anything.
bool isDeviceFull(const Catalog& catalog) {
  // 20 * 1,048,576 = 20,971,520, in the unit of `free`.
  constexpr uint64_t kLeast = 20 << 20;
  const auto space = LkFileUtils::checkFreeSpaceAtPath(catalog.originalsFolderDocuments());
  // If the free space can't be found out, the disk doesn't count as full, and the status stays
  // "error".
  return space && space->free < kLeast;
}

/// The overall state of the sync: a record of `status` ("error", "full", "conflicts", "syncing" or
/// "ok") and the number of `conflicts`.
Behavior<Table> overallB(const Ref<Catalog>& catalog) {
  struct Source {
    bool hasUploadError, hasDownloadError;
    Value isAvailable, conflicts;
    bool isUploading, isDownloading;
    Value latestError;  // changes with each attempt, so that the disk's space is checked again
  };
  // The order of the tests is the order of importance: an error hides conflicts, and conflicts
  // hide a running transfer. With two conflicts during an upload the status is "conflicts".
  return combineB(
      [catalog](const Source& now) {
        auto is = [&](const char* status) {
          return Table{{"status", status}, {"conflicts", now.conflicts}};
        };
        // A full disk is the most likely reason if nothing can be synced, not the network.
        if (now.hasUploadError || now.hasDownloadError || now.isAvailable == false)
          return is(isDeviceFull(*catalog) ? "full" : "error");
        // A count that isn't known yet is no conflict, so the status can still be "syncing" or
        // "ok".
        if (now.conflicts.isNumber() && now.conflicts.number() > 0) return is("conflicts");
        return is(now.isUploading || now.isDownloading ? "syncing" : "ok");
      },
      {{&Source::hasUploadError, ZuCatErrors::uploadErrorB(*catalog)},
       {&Source::hasDownloadError, ZuCatErrors::downloadErrorB(*catalog)},
       {&Source::isAvailable, ZuCatSyncStatus::serviceAvailableB(*catalog)},
       {&Source::conflicts, ZuCatConflicts::countOfPhotosWithConflictsB(*catalog)},
       {&Source::isUploading, ZuCatSyncStatus::isUploadingToZuB(*catalog)},
       {&Source::isDownloading, ZuCatSyncStatus::isDownloadingFromZuB(*catalog)},
       {&Source::latestError, ZuCatErrors::raw_uploadErrorB(*catalog)}});
}

/// Returns a translated text that contains a number.
std::string counted(const char* zstring, const Value& count) {
  // Key 1 holds the template, and the other keys fill its placeholders by name.
  return fromZString(Table{{1, zstring}, {"numPhotos", count}});
}

std::string textOf(const Value& status, const Value& conflicts) {
  if (status == "full")
    return fromZString("$$$/Status/Bar/LibraryStatus/StorageFull=Not Enough Storage");
  if (status == "error") return fromZString("$$$/Status/Bar/LibraryStatus/Error=Connection Error");
  if (status == "syncing") return fromZString("$$$/Status/Bar/LibraryStatus/Syncing=Syncing");
  if (status == "ok") return fromZString("$$$/Status/Bar/LibraryStatus/OK=Up-to-date");
  // Only "conflicts" is left here. One conflict has a text of its own, because the other template
  // is worded for several.
  return conflicts == 1
             ? fromZString("$$$/Status/Bar/LibraryStatus/OneConflict=1 Conflict")
             : counted("$$$/Status/Bar/LibraryStatus/ConflictsWithNum={numPhotos} Conflicts",
                       conflicts);
}

struct Bar {
  Table overall;
  Value ownerId, userId;
};
Table barOf(const Bar& now) {
  const Value& status = now.overall["status"];
  Table bar{{"libraryStatusString", textOf(status, now.overall["conflicts"])}};
  // The icon is absent when all is well; each status other than "ok" and "syncing" shares the
  // warning.
  if (status != "ok") bar.set("cloudyInnerIcon", status == "syncing" ? "syncing" : "warning");
  // An owner who isn't known yet must not count as someone else, or the user's own library would
  // be shown as shared while it loads.
  if (now.ownerId.isText() && now.ownerId != now.userId)
    bar.set("accountStatusString",
            fromZString("$$$/Status/Bar/AccountStatus/Collaborator=Sharing"));
  return bar;
}

// The sheet.

Value messageOf(const Table& overall, const Value& uploadStatus) {
  const Value &status = overall["status"], &conflicts = overall["conflicts"];
  if (status == "full")
    return fromZString(
        "$$$/Status/Sheet/StorageFull/Message=Uh-oh. Talvo isn't syncing because there is not enough storage available on this device. Please free up space.");
  // With uploads waiting, the text speaks of the user's own changes, which haven't reached the
  // server yet; otherwise it speaks of the sync in general.
  if (status == "error")
    return uploadStatus == "photos" || uploadStatus == "originals"
               ? fromZString(
                     "$$$/Status/Sheet/SyncErrorWithUploadsRemaining/Message=Uh-oh. Talvo can't upload your changes because the server can't be reached. Please check your network connection or try again later.")
               : fromZString(
                     "$$$/Status/Sheet/SyncError/Message=Uh-oh. Talvo isn't syncing because the server can't be reached. Please check your network connection or try again later.");
  // "ok" and "syncing" need no explanation, so the message is absent.
  if (status != "conflicts") return {};
  if (conflicts == 1)
    return fromZString(
        "$$$/Status/Sheet/SyncConflicts/One/Message=One photo has a conflicting version in the cloud.  Tap to resolve.");
  return counted(
      "$$$/Status/Sheet/SyncConflicts/MoreThanOne/Message={numPhotos} photos have conflicting versions in the cloud.  Tap to resolve.",
      conflicts);
}

// The fraction runs from 0 to 1, and the weight is the number of items it stands for.
struct Progress {
  double fraction;
  double weight;
};
std::optional<Progress> progressOf(const Value& pair) {
  // `pairB` puts the fraction at 1 and the weight at 2. Without a fraction there is no progress at
  // all, while a missing weight only counts as 0.
  if (!pair.isTable() || !pair.table()[1].isNumber()) return std::nullopt;
  const Value& weight = pair.table()[2];
  return Progress{pair.table()[1].number(), weight.isNumber() ? weight.number() : 0};
}

/// Returns the progress of downloads and uploads together, weighted by their number of items. -1 if
/// it isn't known.
double combined(const std::optional<Progress>& down, const std::optional<Progress>& up) {
  if (!down || !up) {
    const auto& only = down ? down : up;
    // With one direction only, its weight doesn't matter. Exactly 0 or 1 is treated as unknown,
    // since neither says how far a running transfer has come.
    return only && only->fraction > 0 && only->fraction < 1 ? only->fraction : -1;
  }
  const double weight = down->weight + up->weight;
  // Also keeps the division below away from a weight of 0.
  if (weight < 1) return -1;
  // 30 downloads at 0.5 and 10 uploads at 0.2 give (15 + 2) / 40 = 0.425.
  return (down->fraction * down->weight + up->fraction * up->weight) / weight;
}

/// Joins the two values of a progress in a list.
Behavior<Table> pairB(const Behavior<Value, Value>& progress) {
  return progress->closingMapB([](Value fraction, Value weight) {
    return Table::list({fraction, weight});
  });
}

struct Sheet {
  Table overall;
  Value uploadStatus, down, up;
  Table imports;
};
Table sheetOf(const Sheet& now) {
  const Value& status = now.overall["status"];
  const Value message = messageOf(now.overall, now.uploadStatus);
  const Value& imported = now.imports["importProgress"];
  // An import that has reached 1 is over, even if its progress is still reported.
  const bool isImporting = imported.isNumber() && imported.number() < 1;
  // Stays absent unless a sync is running and no import is. That differs from -1, which means a
  // running sync whose progress isn't known.
  Value progress;
  if (status == "syncing" && !isImporting)
    progress = combined(progressOf(now.down), progressOf(now.up));
  return {{"errorMessage", message},
          {"syncProgress", progress},
          {"showBigCloudyInsteadOfBar", status == "ok" && !isImporting && message.isAbsent()},
          {"hasConflictSubModel", status == "conflicts"}};
}

// Conflicts.

struct Conflict {
  Value assetId, previewImage, details;
  bool isResolving;
};
// Computes the texts for the choice between the local version, which is the first, and the remote
// one, which is the second. Without details all names and dates are left out, so the screen can be
// used while they load.
Table resolutionOf(const Conflict& now) {
  const Table details = now.details.tableOrEmpty();
  // Some edits don't record their time and device. The photo then still has those of an earlier
  // edit, which would be misleading.
  const bool isDated = details["changedAtTime_remote"].isText();
  // The remote fields decide for both sides. If neither is there, the local version isn't named
  // either, even if its name is recorded, and both options use the neutral wording.
  const bool isNamed = isDated || details["changedBy_remote"].isText();
  auto named = [&](const char* field, const char* with, const char* without) {
    const Value& name = details[field];
    return isNamed && name.isText() ? fromZString(Table{{1, with}, {"changedBy", name}})
                                    : fromZString(without);
  };
  auto dated = [&](const char* field) -> Value {
    // The local date is shown only together with a remote one, for the same reason.
    if (!isDated || !details[field].isText()) return {};
    using LkDate::DateStyle;
    return fromZString(
        Table{{1, "$$$/Status/Conflict/Resolution/changedInfo=Last Changed: {changedDate}"},
              {"changedDate", LkDate::politeDateFromTimestamp(
                                  details[field].text(), DateStyle::kMedium, DateStyle::kMedium)}});
  };
  constexpr const char* kKeep =
      "$$$/Status/Conflict/Resolution/keepOption=Keep {changedBy} Version";
  constexpr const char* kConfirm =
      "$$$/Status/Conflict/Resolution/ConfirmWithName=This will replace {changedBy}'s version.";
  // The names cross over between option and confirmation: keeping the first version names the
  // local author in the option, but the remote one in the confirmation, because the remote version
  // is what gets replaced.
  return {
      {"assetId", now.assetId},
      {"previewImage", now.previewImage},
      {"resolving", now.isResolving},
      {"areYouSureTitle", fromZString("$$$/Status/Conflict/Resolution/Confirm/Title=Confirm")},
      {"topMessage",
       fromZString(
           "$$$/Status/Conflict/Resolution/TopMessage=Talvo has two versions of this photo.^nChoose one version or keep both.")},
      {"keepFirstOption", named("changedBy_local", kKeep,
                                "$$$/Status/Conflict/Resolution/KeepLocal=Keep Local Version")},
      {"areYouSureFirst",
       named("changedBy_remote", kConfirm,
             "$$$/Status/Conflict/Resolution/ConfirmRemote=This will replace the Remote Version")},
      {"firstChangeMessage", dated("changedAtTime_local")},
      {"keepSecondOption", named("changedBy_remote", kKeep,
                                 "$$$/Status/Conflict/Resolution/KeepCloud=Keep Cloud Version")},
      {"areYouSureSecond",
       named("changedBy_local", kConfirm,
             "$$$/Status/Conflict/Resolution/ConfirmLocal=This will replace the Local Version")},
      {"secondChangeMessage", dated("changedAtTime_remote")},
      {"keepBothOption",
       fromZString("$$$/Status/Conflict/Resolution/KeepBothOption=Keep Both Versions")}};
}

// `assetId` is taken by value because the coroutine needs it after a suspension, when the caller's
// string may be gone. `catalog` is only referenced and has to outlive the run.
Running<void> resolveP(Catalog& catalog, std::string assetId, ZuCatConflicts::ResolveWith choice) {
  // Keeping both versions needs a copy of the photo, so the preparation has to finish before the
  // conflict is resolved. The other choices skip it.
  if (choice == ZuCatConflicts::ResolveWith::fork)
    co_await HxZuRenditionServer::of(catalog).prepareForCopyP(assetId);
  co_await ZuCatConflicts::resolveConflictP(catalog, assetId, choice);
}

Ref<HxModel> resolutionModel(const Ref<Catalog>& catalog, const std::string& assetId) {
  // Read by the model and set by the event's handler, which holds a copy. This relies on copies of
  // a Variable sharing one value.
  const Variable<bool> isResolving(false);
  auto model = make<HxModel>(
      combineB(&resolutionOf,
               {{&Conflict::assetId, assetId},
                {&Conflict::previewImage, HxZuRenditionServer::of(*catalog).previewB(assetId)},
                // Until the details are known, or if they can't be requested, nobody is named.
                {&Conflict::details, LkReactivePromiseBridge::promiseToBehavior(
                                         ZuCatConflicts::getChangeDetailsP(*catalog, assetId))
                                         ->skipErrorsB()},
                {&Conflict::isResolving, isResolving}}));
  model->onEvent("resolveConflict(assetId, resolveWith)",
                 "keeps one version (\"local\" or \"server\"), or both (\"fork\")",
                 [=](const std::string& id, std::string_view resolveWith) {
                   // The choice is converted before the flag is set, and the photo is the one that
                   // the event names.
                   const auto choice = ZuCatConflicts::toResolveWith(resolveWith);
                   // Set before the work starts, so that the screen shows it from the beginning.
                   // The observer below clears it without looking at the outcome, so a failure
                   // doesn't leave the screen stuck.
                   isResolving.set(true);
                   return resolveP(*catalog, id, choice)->observeP([=](const Outcome&) {
                     isResolving.set(false);
                   });
                 });
  return model;
}

Ref<HxModel> conflictsModel(const Ref<Catalog>& catalog) {
  // Lists the photos in the collection of those with conflicts, using the general model for lists
  // of photos.
  auto model = make<HxModel>(AssetList::assetListModelB(ZuCatCollections::collectionInfoB(
      *catalog, "zuUploadStatus", CollectionId::make({"status", "_conflict"}))));
  model->onOpen("resolve(assetId)", "for choosing between the versions of a photo",
                [catalog](std::string assetId) { return resolutionModel(catalog, assetId); });
  return model;
}

}  // namespace

Ref<HxModel> TalStatusModel::makeConciseBarModel(const Ref<Catalog>& catalog) {
  // The owner is compared with the user in `barOf`, which is why both ids are among the sources.
  auto model =
      make<HxModel>(combineB(&barOf, {{&Bar::overall, overallB(catalog)},
                                      {&Bar::ownerId, ZuCatUsers::catalogOwnerIdB(*catalog)},
                                      {&Bar::userId, catalog->zuUserId()}}));
  model->onOpen("import", "the progress of the imports",
                [] { return TalZuImportService::makeImportStatusModel(); });
  return model;
}

Ref<HxModel> TalStatusModel::makeDetailedStatusViewModel(const Ref<Catalog>& catalog) {
  // Transfers arrive as two values each, and `pairB` joins them because a field of the record
  // takes a single source.
  auto model = make<HxModel>(combineB(
      &sheetOf, {{&Sheet::overall, overallB(catalog)},
                 {&Sheet::uploadStatus, ZuCatSyncStatus::uploadStatusB(*catalog)},
                 {&Sheet::down, pairB(ZuCatSyncStatus::downloadingFromZuProgressB(*catalog))},
                 {&Sheet::up, pairB(ZuCatSyncStatus::uploadingToZuProgressB(*catalog))},
                 {&Sheet::imports, TalZuImportService::importStatusB()}}));
  model->onOpen("conflictedPhotos", "lists photos with conflicting edits from two devices",
                [catalog] { return conflictsModel(catalog); });
  return model;
}

Ref<HxModel> TalStatusModel::makeShowCloudyButtonModel(const Ref<Catalog>& catalog) {
  struct Source {
    Table overall, imports;
  };
  return make<HxModel>(combineB(
      [](const Source& now) {
        // Here any import with a known progress counts, even one that has reached 1, whereas
        // `sheetOf` takes that one as finished. The button can thus still be there when the sheet
        // already shows that all is done.
        return now.overall["status"] != "ok" || now.imports["importProgress"].isNumber();
      },
      {{&Source::overall, overallB(catalog)},
       {&Source::imports, TalZuImportService::importStatusB()}}));
}

}  // namespace talvo
