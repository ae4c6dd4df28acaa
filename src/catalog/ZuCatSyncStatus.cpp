/*
 * Switches the sync of a catalog on and off and tells how it is going. Many answers are requests
 * sent through the catalog's wompa, often with a value to show until the first reply; others are
 * counted in the index or read from the document store's local state. `State` keeps the behaviors
 * that callers share and the place from which sync was last disabled.
 */
#include "catalog/ZuCatSyncStatus.h"

#include "accounts/ZuUserSettings.h"
#include "catalog/LiveQuery.h"
#include "core/Format.h"
#include "core/HxDebugTraceback.h"
#include "documents/Document.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "reactive/LkReactiveTimer.h"
#include "reactive/SharedBehavior.h"
#include "runtime/HxCapabilities.h"
#include "transfers/HxZuDownloadTask.h"
#include "transfers/WompaMessages.h"
#include "util/LkJsonEncoder.h"

namespace talvo {

namespace {

struct State {
  SharedBehavior<Value> isUploading;
  SharedBehavior<bool> isEnabled;
  SharedBehavior<Value> isServiceAvailable;
  Traceback disabledBy;
};

}  // namespace

void ZuCatSyncStatus::setSyncEnabled(Catalog& catalog, bool isEnabled) {
  // Only a call that disables sync leaves its traceback. Enabling clears it, and `syncDisabledBy`
  // then returns an empty text.
  catalog.state<State>().disabledBy = isEnabled ? Traceback() : HxDebugTraceback::traceback();
  const std::string& id = catalog.getCatalogId();
  catalog.wompa()
      .requestP(isEnabled ? WompaMessages::startSync(id) : WompaMessages::stopSync(id))
      ->runUntilDone();
}

std::string ZuCatSyncStatus::syncDisabledBy(Catalog& catalog) {
  const Traceback& from = catalog.state<State>().disabledBy;
  return from ? from.toText({"ZuCatSyncStatus"}) : "";
}

Behavior<bool> ZuCatSyncStatus::syncEnabledB(Catalog& catalog) {
  return catalog.state<State>().isEnabled.get([&] {
    return catalog.wompa().requestB(WompaMessages::syncEnabledB(catalog.getCatalogId()), {false});
  });
}

Promise<Value, Value> ZuCatSyncStatus::syncNowP(Catalog& catalog) {
  return catalog.wompa().requestP(WompaMessages::syncNowP(catalog.getCatalogId()));
}

Promise<void> ZuCatSyncStatus::syncUntilKnownP(Catalog& catalog,
                                               Behavior<std::optional<std::string>> wanted) {
  // Whichever comes first ends the wait: the wanted text or a finished sync. Both flags start as
  // false, so an unresolved sync doesn't end it.
  const Behavior<bool> isOver = closingCallB<bool>(
      [](const Value& known, const Value& hasSynced) {
        return known.isText() || hasSynced.isTrue();
      },
      {wanted, syncNowP(catalog)->untilResolvedB({false, false})});
  // Settling keeps a failure as a value, so the behavior is closed first and the failure passed on
  // afterwards. Success doesn't mean that the text is known, so callers have to look again.
  const Outcome outcome = co_await settled(
      LkReactivePromiseBridge::behaviorToPromise(isOver, [](bool isNow) { return isNow; }));
  isOver->close();
  co_await outcome;
}

Behavior<Value> ZuCatSyncStatus::serviceAvailableB(Catalog& catalog) {
  return catalog.state<State>().isServiceAvailable.get([&] {
    // Until there is a reply, the service counts as available.
    return catalog.wompa().requestB(WompaMessages::serviceAvailableB(catalog.getCatalogId()),
                                    {true});
  });
}

Behavior<Value> ZuCatSyncStatus::isUploadingToZuB(Catalog& catalog) {
  return catalog.state<State>().isUploading.get([&] {
    // Changes are shown after a delay, so that screens don't flicker. The first known value is
    // shown at once.
    auto shownE = [isKnown = false](Value isUploading) mutable {
      // The flag lives in the lambda from one value to the next. An absent value resets it, so the
      // next known value is shown at once again.
      const bool wasKnown = std::exchange(isKnown, !isUploading.isAbsent());
      // The first known value waits 0 seconds, a later true 1 and a later false 3. If uploading
      // stops for 2 seconds and resumes, the switch drops the waiting false, and screens don't
      // show the pause.
      const double delay = isKnown && !wasKnown ? 0 : isUploading.isTrue() ? 1 : 3;
      return LkReactiveTimer::timerE(delay)->constantE({isUploading});
    };
    const Behavior<Value> now =
        catalog.wompa().requestB(WompaMessages::isUploadingToZuB(catalog.getCatalogId()));
    return Behavior<Value>((*now).closingMapSwitchE(shownE)->closingHoldB({Value()}));
  });
}

Behavior<Value> ZuCatSyncStatus::isDownloadingFromZuB(Catalog& catalog) {
  return catalog.wompa().requestB(WompaMessages::isDownloadingFromZuB(catalog.getCatalogId()),
                                  {false});
}

Behavior<Value, Value> ZuCatSyncStatus::downloadingFromZuProgressB(Catalog& catalog) {
  return catalog.wompa().requestB(WompaMessages::downloadingFromZuProgressB(catalog.getCatalogId()),
                                  {false});
}

Behavior<Value, Value> ZuCatSyncStatus::uploadingToZuProgressB(Catalog& catalog) {
  auto progress = [](Value answer, Value counted) -> Values {
    const auto rows = rowsIn(answer);
    if (!rows || !counted.isNumber()) return {false};
    const int64_t remaining = (*rows)[0].integer(0);
    // This precedes the check for a total of 0, so with nothing remaining the upload counts as
    // finished even then.
    if (remaining == 0) return {1, 0};
    const double all = counted.number();
    if (all == 0) return {false};
    // With 30 of 120 remaining, this gives 0.75 and 120. The minimum keeps the fraction from
    // falling below 0 if more remain than were counted: 150 of 120 gives 0.
    return {(all - std::min(all, static_cast<double>(remaining))) / all, all};
  };
  // Conflicts aren't counted as remaining, so they don't keep the progress from reaching 1.
  return closingCallB<Value, Value>(
      progress, {catalog.indexStore().queryB(
                     "SELECT count(*) FROM zuUploadStatus WHERE zuUploadStatus != '_conflict'"),
                 ZuUserSettings::getPendingUploadCountB(catalog.zuUser(), catalog.getCatalogId())});
}

Behavior<bool> ZuCatSyncStatus::hasCompletedInitialSyncB(Catalog& catalog) {
  // An absent state counts as completed here, but `hasEverSyncedB` requires an explicit false.
  // With no state stored, this is true and the other normally false.
  return catalog.docStore()
      .localStateB(HxZuDownloadTask::kIsInitialSync)
      ->mapB([](Value isDoingIt) { return isDoingIt != true; });
}

Behavior<bool> ZuCatSyncStatus::hasEverSyncedB(Catalog& catalog) {
  if (HxCapabilities::getCapability("ZuDocStore.disable"))
    return Behavior<bool>(LkReactive::constantB({true}));
  return catalog.docStore()
      .localStateB(HxZuDownloadTask::kIsInitialSync)
      ->mapB([](Value isDoingIt) { return isDoingIt == false; });
}

Behavior<std::string, int64_t> ZuCatSyncStatus::uploadStatusB(Catalog& catalog) {
  Behavior<Rows> rows = catalog.indexStore().queryB(
      "SELECT zuUploadStatus, count(*) FROM zuUploadStatusForView GROUP BY zuUploadStatus");
  return mapRowsB<std::string, int64_t>(rows, [](const std::optional<Rows>& rows) -> Values {
    static constexpr std::pair<std::string_view, const char*> kImportant[] = {
        {"notUploadedNew", "photos"},
        {"notUploadedStage2-original", "originals"},
        {"_conflict", "conflicts"}};
    // The order of the list decides, not the counts: with 2 originals and 5 conflicts the result
    // is "originals" and 2. If no listed status is found, or there is no answer yet, it is "idle"
    // and 0.
    const Rows counts = rows.value_or(Rows());
    for (auto [status, word] : kImportant)
      for (auto [found, count] : counts.as<std::string_view, int64_t>())
        if (found == status) return {word, count};
    return {"idle", 0};
  });
}

Behavior<bool> ZuCatSyncStatus::raw_isUploadingToZuB(Catalog& catalog) {
  // This has no delay, unlike `isUploadingToZuB`, and starts as false instead of absent.
  return catalog.wompa().requestB(WompaMessages::isUploadingToZuB(catalog.getCatalogId()), {false});
}

Promise<std::string> ZuCatSyncStatus::DEBUG_generatePhotoStatusReportP(Catalog& catalog,
                                                                       std::string assetId) {
  const auto [document, edits] =
      co_await catalog.docStore().docValueOnceP(Document::kAsset, assetId);
  const std::string report = co_await catalog.wompa().requestP(
      WompaMessages::DEBUG_statusReport(catalog.getCatalogId(), assetId));
  co_return formatText(
      "Debug information for photo ID %s\n\ndocValue:\n\n%s\n\nlast upload status report:\n\n%s",
      assetId, LkJsonEncoder::encodeZuUploadJson(document), report);
}

}  // namespace talvo
