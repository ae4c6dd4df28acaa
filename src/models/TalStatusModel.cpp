#include "models/TalStatusModel.h"

#include <algorithm>

#include "catalog/CollectionId.h"
#include "catalog/SettledStatus.h"
#include "catalog/ZuCatCollections.h"
#include "catalog/ZuCatConflicts.h"
#include "catalog/ZuCatErrors.h"
#include "catalog/ZuCatSyncStatus.h"
#include "catalog/ZuCatUsers.h"
#include "documents/Document.h"
#include "media/HxZuRenditionServer.h"
#include "models/AskAgain.h"
#include "models/AssetList.h"
#include "models/Combine.h"
#include "models/OpenLibrary.h"
#include "models/TalZuImportService.h"
#include "runtime/HxZString.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

using HxZString::fromZString;

/// A problem that keeps a library from being synced: its name, the text for the bar, and the
/// message that tells users what to do.
struct SyncProblem {
  const char *status, *bar, *message;
};
constexpr SyncProblem kSyncProblems[] = {
    {"error", "$$$/Status/Bar/LibraryStatus/Error=Connection Error",
     "$$$/Status/Sheet/SyncError/Message=Uh-oh. Talvo isn't syncing because the server can't be reached. Please check your network connection or try again later."},
    {"full", "$$$/Status/Bar/LibraryStatus/StorageFull=Not Enough Storage",
     "$$$/Status/Sheet/StorageFull/Message=Uh-oh. Talvo isn't syncing because there is not enough storage available on this device. Please free up space."},
    {"signedOut", "$$$/Status/Bar/LibraryStatus/SignedOut=Sign-In Required",
     "$$$/Status/Sheet/SignedOut/Message=Uh-oh. Talvo isn't syncing because your sign-in has expired. Please sign in again."},
    {"forceUpdate", "$$$/Status/Bar/LibraryStatus/ForceUpdate=Update Required",
     "$$$/Status/Sheet/ForceUpdate/Message=Uh-oh. Talvo isn't syncing because this version of it is too old. Please update Talvo."},
    {"noAccess", "$$$/Status/Bar/LibraryStatus/NoAccess=No Access",
     "$$$/Status/Sheet/NoAccess/Message=Talvo isn't syncing because this library is no longer shared with you."},
    // The user may have left the library, which removes it from the device.
    {"doesNotExist", "$$$/Status/Bar/LibraryStatus/DoesNotExist=Not Available",
     "$$$/Status/Sheet/DoesNotExist/Message=Talvo isn't syncing because this library was deleted or is no longer shared with you. Please open another library."}};
const SyncProblem* problemOf(const Value& status) {
  auto found = std::ranges::find_if(
      kSyncProblems, [&](const SyncProblem& problem) { return status == problem.status; });
  return found == std::end(kSyncProblems) ? nullptr : found;
}

/// Whether the service has said for 15 seconds that it is out of order. Users aren't told of a
/// failure that a retry soon ends.
Behavior<Value> isUnavailableB(Catalog& catalog) {
  return settledB(ZuCatSyncStatus::serviceAvailableB(catalog)->closingMapB(
                      [](Value isAvailable) { return isAvailable == false; }),
                  15, 1);
}

/// The overall state of the sync: a record of `status` and the number of `conflicts`. The status is
/// the name of a problem, "conflicts", "syncing" or "ok". It is "unknown" for a moment, until the
/// sync has started.
Behavior<Table> overallB(const Ref<Catalog>& catalog) {
  struct Source {
    bool hasUploadError, hasDownloadError, isSignedIn;
    Value cantAccessReason, isUnavailable, conflicts, isUploading;
    bool isDownloading;
    Value latestError;  // changes with each attempt, so that the disk's space is checked again
  };
  return combineB(
      [catalog](const Source& now) {
        auto is = [&](const Value& status) {
          return Table{{"status", status}, {"conflicts", now.conflicts}};
        };
        const bool hasError =
            now.hasUploadError || now.hasDownloadError || now.isUnavailable.isTrue();
        if (hasError && !now.isSignedIn) return is("signedOut");
        // Once the library has been deleted on this device, there are no errors any more.
        if (now.cantAccessReason.isText()) return is(now.cantAccessReason);
        if (hasError) return is(isDeviceFull(*catalog) ? "full" : "error");
        if (now.conflicts.isNumber() && now.conflicts.number() > 0) return is("conflicts");
        if (now.isUploading.isTrue() || now.isDownloading) return is("syncing");
        return is(now.isUploading.isAbsent() ? "unknown" : "ok");
      },
      {{&Source::hasUploadError, ZuCatErrors::uploadErrorB(*catalog)},
       {&Source::hasDownloadError, ZuCatErrors::downloadErrorB(*catalog)},
       {&Source::isSignedIn, catalog->zuUser().hasValidConnectionToZuB()},
       {&Source::cantAccessReason, cantAccessReasonB(*catalog)},
       {&Source::isUnavailable, isUnavailableB(*catalog)},
       {&Source::conflicts, ZuCatConflicts::countOfPhotosWithConflictsB(*catalog)},
       {&Source::isUploading, ZuCatSyncStatus::isUploadingToZuB(*catalog)},
       {&Source::isDownloading, ZuCatSyncStatus::isDownloadingFromZuB(*catalog)},
       {&Source::latestError, ZuCatErrors::raw_uploadErrorB(*catalog)}});
}

/// Returns a translated text that contains a number.
std::string counted(const char* zstring, const Value& count) {
  return fromZString(Table{{1, zstring}, {"numPhotos", count}});
}

struct Bar {
  Table overall;
  Value ownerId, userId;
};
Table barOf(const Bar& now) {
  const Value &status = now.overall["status"], &conflicts = now.overall["conflicts"];
  Table bar;
  if (now.ownerId.isText() && now.ownerId != now.userId)
    bar.set("accountStatusString",
            fromZString("$$$/Status/Bar/AccountStatus/Collaborator=Sharing"));
  if (status == "syncing") {
    bar.set("cloudyInnerIcon", "syncing");
    bar.set("libraryStatusString", fromZString("$$$/Status/Bar/LibraryStatus/Syncing=Syncing"));
  } else if (status == "conflicts") {
    bar.set("cloudyInnerIcon", "warning");
    bar.set("libraryStatusString",
            conflicts == 1
                ? fromZString("$$$/Status/Bar/LibraryStatus/OneConflict=1 Conflict")
                : counted("$$$/Status/Bar/LibraryStatus/ConflictsWithNum={numPhotos} Conflicts",
                          conflicts));
  } else if (const SyncProblem* problem = problemOf(status)) {
    bar.set("cloudyInnerIcon", "warning");
    bar.set("libraryStatusString", fromZString(problem->bar));
  } else if (status == "ok") {
    bar.set("libraryStatusString", fromZString("$$$/Status/Bar/LibraryStatus/OK=Up-to-date"));
  }
  return bar;
}

// The sheet.

Value messageOf(const Table& overall, const Value& uploadStatus) {
  const Value &status = overall["status"], &conflicts = overall["conflicts"];
  if (status == "error" && (uploadStatus == "photos" || uploadStatus == "originals"))
    return fromZString(
        "$$$/Status/Sheet/SyncErrorWithUploadsRemaining/Message=Uh-oh. Talvo can't upload your changes because the server can't be reached. Please check your network connection or try again later.");
  if (const SyncProblem* problem = problemOf(status)) return fromZString(problem->message);
  if (status != "conflicts") return {};
  if (conflicts == 1)
    return fromZString(
        "$$$/Status/Sheet/SyncConflicts/One/Message=One photo has a conflicting version in the cloud.  Tap to resolve.");
  return counted(
      "$$$/Status/Sheet/SyncConflicts/MoreThanOne/Message={numPhotos} photos have conflicting versions in the cloud.  Tap to resolve.",
      conflicts);
}

struct Progress {
  double fraction;
  double weight;
};
std::optional<Progress> progressOf(const Value& pair) {
  if (!pair.isTable() || !pair.table()[1].isNumber()) return std::nullopt;
  const Value& weight = pair.table()[2];
  return Progress{pair.table()[1].number(), weight.isNumber() ? weight.number() : 0};
}

/// Returns the progress of downloads and uploads together, weighted by their number of items. -1 if
/// it isn't known.
double combined(const std::optional<Progress>& down, const std::optional<Progress>& up) {
  if (!down || !up) {
    const auto& only = down ? down : up;
    return only && only->fraction > 0 && only->fraction < 1 ? only->fraction : -1;
  }
  const double weight = down->weight + up->weight;
  if (weight < 1) return -1;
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
  const bool isImporting = imported.isNumber() && imported.number() < 1;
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
Table resolutionOf(const Conflict& now) {
  const Table details = now.details.tableOrEmpty();
  // Some edits don't record their time and device. The photo then still has those of an earlier
  // edit, which would be misleading.
  const bool isDated = details["changedAtTime_remote"].isText();
  const bool isNamed = isDated || details["changedBy_remote"].isText();
  auto named = [&](const char* field, const char* with, const char* without) {
    const Value& name = details[field];
    return isNamed && name.isText() ? fromZString(Table{{1, with}, {"changedBy", name}})
                                    : fromZString(without);
  };
  auto dated = [&](const char* field) -> Value {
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

/// The authors and times of both versions of a photo with a conflict. Updated if one of them is
/// edited again.
Behavior<std::optional<Table>> changeDetailsB(const Ref<Catalog>& catalog,
                                              const std::string& assetId) {
  auto detailsP = [=] {
    return ZuCatConflicts::getChangeDetailsP(*catalog, assetId)->mapP([](const Outcome& outcome) {
      return Outcome::data(outcome.isData() ? outcome[0] : Value());
    });
  };
  const Behavior<Value> conflict =
      catalog->docStore().fieldValueB(Document::kAsset, assetId, Document::conflict.path());
  return askWithEachB(conflict->filterB([](const Value& now) { return now.isTable(); }), detailsP);
}

Running<void> resolveP(Catalog& catalog, std::string assetId, ZuCatConflicts::ResolveWith choice) {
  if (choice == ZuCatConflicts::ResolveWith::fork)
    co_await HxZuRenditionServer::of(catalog).prepareForCopyP(assetId);
  co_await ZuCatConflicts::resolveConflictP(catalog, assetId, choice);
}

Ref<HxModel> resolutionModel(const Ref<Catalog>& catalog, const std::string& assetId) {
  const Variable<bool> isResolving(false);
  auto model = make<HxModel>(
      combineB(&resolutionOf,
               {{&Conflict::assetId, assetId},
                {&Conflict::previewImage, HxZuRenditionServer::of(*catalog).previewB(assetId)},
                {&Conflict::details, changeDetailsB(catalog, assetId)},
                {&Conflict::isResolving, isResolving}}));
  model->onEvent("resolveConflict(assetId, resolveWith)",
                 "keeps one version (\"local\" or \"server\"), or both (\"fork\")",
                 [=](const std::string& id, std::string_view resolveWith) {
                   const auto choice = ZuCatConflicts::toResolveWith(resolveWith);
                   isResolving.set(true);
                   return resolveP(*catalog, id, choice)->observeP([=](const Outcome&) {
                     isResolving.set(false);
                   });
                 });
  return model;
}

Ref<HxModel> conflictsModel(const Ref<Catalog>& catalog) {
  auto model = make<HxModel>(AssetList::assetListModelB(ZuCatCollections::collectionInfoB(
      *catalog, "zuUploadStatus", CollectionId::make({"status", "_conflict"}))));
  model->onOpen("resolve(assetId)", "for choosing between the versions of a photo",
                [catalog](std::string assetId) { return resolutionModel(catalog, assetId); });
  return model;
}

}  // namespace

Ref<HxModel> TalStatusModel::makeConciseBarModel(const Ref<Catalog>& catalog) {
  auto model =
      make<HxModel>(combineB(&barOf, {{&Bar::overall, overallB(catalog)},
                                      {&Bar::ownerId, ZuCatUsers::catalogOwnerIdB(*catalog)},
                                      {&Bar::userId, catalog->zuUserId()}}));
  model->onOpen("import", "the progress of the imports",
                [] { return TalZuImportService::makeImportStatusModel(); });
  return model;
}

Ref<HxModel> TalStatusModel::makeDetailedStatusViewModel(const Ref<Catalog>& catalog) {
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

Behavior<std::optional<std::string>> TalStatusModel::problemB(const Ref<Catalog>& catalog) {
  return overallB(catalog)->closingMapB([](const Table& overall) {
    const SyncProblem* problem = problemOf(overall["status"]);
    return problem ? Value(fromZString(problem->message)) : Value();
  });
}

Ref<HxModel> TalStatusModel::makeShowCloudyButtonModel(const Ref<Catalog>& catalog) {
  struct Source {
    Table overall, imports;
  };
  return make<HxModel>(combineB(
      [](const Source& now) {
        const Value& status = now.overall["status"];
        return (status != "ok" && status != "unknown") || now.imports["importProgress"].isNumber();
      },
      {{&Source::overall, overallB(catalog)},
       {&Source::imports, TalZuImportService::importStatusB()}}));
}

}  // namespace talvo
