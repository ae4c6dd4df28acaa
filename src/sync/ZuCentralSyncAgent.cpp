/*
 * Keeps one catalog of one user in sync by running one cycle after another. The constructor opens
 * the stores, watches for waiting edits and asks the schedule for a first cycle; the schedule
 * calls runCycle, and finishCycle hands the outcome back to it. An edit reaches the schedule
 * through a query on the index. Schedule, progress and diagnostics all hear of the beginning or
 * end of a cycle, and syncNowP resolves when the schedule pauses.
 */
#include "sync/ZuCentralSyncAgent.h"

#include "accounts/ZuCatalogUrls.h"
#include "accounts/ZuUserSettings.h"
#include "core/Format.h"
#include "sync/UploadQueues.h"

namespace talvo {

namespace {

// Opens both stores for the agent, which has to close them in onClose.
HxZuDownloadTask::Context contextFor(const std::string& catalogId, const Ref<ZuUser>& user) {
  auto store = make<ZuDocStore>(catalogId);
  return {.docStore = store,
          .indexStore = make<HxIndexStore>(store, "ZuCatalogIndexDefinitions"),
          .zuUser = user,
          .catalogId = catalogId,
          .catalogUrl = ZuCatalogUrls::catalogUrl(catalogId)};
}

}  // namespace

// The callback for the schedule uses progress_, which is constructed after schedule_. So the first
// cycle is asked for in the body, when all members exist.
ZuCentralSyncAgent::ZuCentralSyncAgent(const std::string& catalogId, const Ref<ZuUser>& user)
    : context_(contextFor(catalogId, user)),
      schedule_(make<SyncSchedule>(catalogId, context_.serviceAvailableB, [this] { runCycle(); })),
      progress_(make<SyncProgress>(user, catalogId)) {
  watchEdits();
  schedule_->startCycle();
  HxDiagnosticLog::addLogProvider(
      this, [this] { return diagnostics_.section(context_, *schedule_, *progress_); });
}

// Closes what uses the stores before the stores, and the index before the document store on which
// it was made. There may be no activity yet if no cycle has run.
void ZuCentralSyncAgent::onClose() {
  if (syncNowResolver_) syncNowResolver_->close();
  if (cycle_.activityE) cycle_.activityE->close();
  schedule_->close();
  progress_->close();
  for (const AnyBehavior& behavior : std::initializer_list<AnyBehavior>{
           waiting_, context_.storeLinkB, context_.existsOnZuB, context_.accessErrorB,
           context_.serviceAvailableB, context_.hasDownloadedSuccessfullyB})
    behavior->close();
  context_.indexStore->close();
  context_.docStore->close();
}

/// A query for the latest edit that waits to be uploaded. Since it gives the latest one, an edit is
/// also noticed while others are still waiting.
constexpr const char* kWaiting = R"(
    SELECT validRev FROM zuUploadStatus WHERE%s AND zuUploadStatus != '_conflict'
    ORDER BY validRev DESC LIMIT 1)";

void ZuCentralSyncAgent::watchEdits() {
  const std::string sql = formatText(kWaiting, UploadQueues::kIsNotOfOthers);
  const Values userId{context_.zuUser->id()};
  const Variable<Value>& isUploading = progress_->isUploading;
  waiting_ = context_.indexStore->queryB(sql, userId);
  waiting_->onDataB([this, &isUploading](const Rows& rows) {
    // The progress of the next uploads begins at 0. Not if nothing was being uploaded before: then
    // a photo may have just been imported and counted, which isn't in the index yet.
    if (rows.empty() && isUploading->valueNow().isTrue())
      ZuUserSettings::resetPendingUploadCountP(*context_.zuUser, context_.catalogId);
    // An empty first result leaves the value absent, since it may be outdated. The second query
    // below then decides between true and false.
    if (!rows.empty() || !isUploading->valueNow().isAbsent()) isUploading.set(!rows.empty());
    // The first row has the highest validRev. If seenUpTo is 7, an edit with 7 or 8 starts a
    // cycle, while one with 6 was already seen and doesn't.
    if (!rows.empty() && rows[0].integer(0) >= cycleState_->seenUpTo) schedule_->startCycle();
  });
  // The first results of that query may come from an outdated index, so this asks for current ones.
  context_.indexStore->queryP(sql, userId)
      ->whenResolvedDo([&isUploading](const Outcome& found) {
        // A failed query counts as nothing to upload, so the value doesn't stay absent.
        isUploading.set(found.isData() && !Parameter<Rows>::read(found[0]).empty());
      })
      ->attachTo(this);
}

void ZuCentralSyncAgent::runCycle() {
  context_.errorCapture = diagnostics_.beginCycle(context_.catalogUrl);
  progress_->beginCycle();
  cycle_ = HxZuSyncCycle::runOneCycleP({context_, cycleState_});
  // Downloading is shown from the first activity on, so a cycle that finds nothing doesn't make it
  // flicker.
  cycle_.activityE->onDataE([this] { progress_->isDownloading.set(true); });
  cycle_.done->whenResolvedDo([this](const Outcome& outcome) { finishCycle(outcome); })
      ->attachTo(this);
}

void ZuCentralSyncAgent::finishCycle(const Outcome& outcome) {
  if (outcome.isCanceled()) return;
  cycle_.activityE->close();
  progress_->endCycle(outcome);
  diagnostics_.endCycle(outcome);

  // Only a result of true is passed on as true. A failed cycle counts like one that returned
  // false.
  const bool isPausing = schedule_->endCycle(outcome.isData() && outcome[0].isTrue());
  // Empties the member before resolving, so a caller who reacts with another syncNowP gets a new
  // promise. With 12 received at the call and 15 now, the second value is true.
  if (isPausing && syncNowResolver_)
    std::exchange(syncNowResolver_, nullptr)
        ->resolve(Outcome::data(true, progress_->received() > receivedBeforeSyncNow_));
}

// Callers who ask while a promise is pending share it, and the count from the first of them. Each
// call still asks for another cycle, since the running one may have begun too early to include the
// latest edit.
Promise<Value, Value> ZuCentralSyncAgent::syncNowP() {
  if (!syncNowResolver_) {
    auto [promise, resolver] = LkPromises::promiseP();
    syncNow_ = Promise<Value, Value>(promise);
    syncNowResolver_ = resolver;
    receivedBeforeSyncNow_ = progress_->received();
  }
  schedule_->startAnotherCycle();
  return syncNow_;
}

std::string ZuCentralSyncAgent::DEBUG_statusReport(std::string_view docId) {
  auto found = cycleState_->reports.find(docId);
  if (found == cycleState_->reports.end()) return "(no status report for this photo)";
  return found->second.text + "\n\n" + found->second.traceback.toText() + "\n\n";
}

}  // namespace talvo
