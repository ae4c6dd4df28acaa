#include "sync/ZuCentralSyncAgent.h"

#include "accounts/ZuCatalogUrls.h"
#include "core/Format.h"
#include "runtime/HxReachability.h"
#include "sync/UploadQueues.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

constexpr double kErrorStays = 15;  // seconds, during the next cycle
constexpr size_t kErrorsLogged = 10;

/// Returns the longest pause between two cycles, in seconds, on this kind of network connection.
double longestPauseOn(std::string_view connection) {
  if (connection == "wifi") return 30;
  return connection == "unreachable" ? 90 : 60;
}

/// A query for the latest edit that waits to be uploaded.
std::string waitingSql() {
  return formatText(R"(
    SELECT validRev FROM zuUploadStatus WHERE%s AND zuUploadStatus != '_conflict'
    ORDER BY validRev DESC LIMIT 1)",
                    UploadQueues::kIsNotOfOthers);
}

std::string percentage(int part, int all) {
  return all == 0 ? "0" : formatText("%02d", 100 * part / all);
}

}  // namespace

ZuCentralSyncAgent::ZuCentralSyncAgent(const std::string& catalogId, const Ref<ZuUser>& user)
    : user_(user),
      docStore_(make<ZuDocStore>(catalogId)),
      context_{.docStore = docStore_,
               .indexStore = make<HxIndexStore>(docStore_, "ZuCatalogIndexDefinitions"),
               .zuUser = user,
               .catalogId = catalogId,
               .catalogUrl = ZuCatalogUrls::catalogUrl(catalogId)},
      log_(LkLogging::log("ZuCentralSyncAgent::Download (idle)")),
      longestPause_(longestPauseOn("default")),
      reachability_(HxReachability::hostIsReachableB(ZuCatalogUrls::baseServerUrl())),
      connection_(LkReactive::callB(
          [](std::string_view connection, bool isServiceAvailable) {
            return isServiceAvailable ? connection : std::string_view("serviceUnavailable");
          },
          {reachability_, context_.serviceAvailableB})),
      // Gives the latest edit, so that an edit is also noticed while others are still waiting.
      waiting_(context_.indexStore->queryB(waitingSql(), {user->id()})),
      bookmark_(ZuUserSettings::getDownloadBookmarkB(*user, catalogId)) {
  waiting_->onDataB([this](const Rows& rows) {
    if (!rows.empty() || !isUploading_->valueNow().isAbsent()) isUploading_.set(!rows.empty());
    latestEdit_ = rows[0].integer(0);
    if (!rows.empty() && latestEdit_ >= cycleState_->seenUpTo) scheduleSyncCycle();
  });
  // The first results of that query may come from an outdated index, so this asks for current ones.
  context_.indexStore->queryP(waitingSql(), {user->id()})
      ->whenResolvedDo([this](const Outcome& found) {
        isUploading_.set(found.isData() && !Parameter<Rows>::read(found[0]).empty());
      })
      ->attachTo(this);
  scheduleSyncCycle();
  bookmark_->onDataB([this](Value countOnService, int64_t countHere) {
    if (!receivedBefore_) receivedBefore_ = countHere;
    countOnService_ = countOnService;
  });
  connection_->onDataB([this](std::string_view connection) {
    const double before = std::exchange(longestPause_, longestPauseOn(connection));
    if (longestPause_ < before) scheduleSyncCycle();
  });
  HxDiagnosticLog::addLogProvider(this, [this] { return sendDiagnosticLogData(); });
}

void ZuCentralSyncAgent::onClose() {
  pauseEnds_.cancel();
  errorEnds_.cancel();
  if (syncNowResolver_) syncNowResolver_->close();
  for (const AnyBehavior& behavior : std::initializer_list<AnyBehavior>{
           connection_, reachability_, waiting_, bookmark_, isUploading_, isDownloading_, progress_,
           error_, context_.storeLinkB, context_.existsOnZuB, context_.accessErrorB,
           context_.serviceAvailableB, context_.hasDownloadedSuccessfullyB})
    behavior->close();
  if (cycle_.activityE) cycle_.activityE->close();
  context_.indexStore->close();
  docStore_->close();
}

void ZuCentralSyncAgent::scheduleSyncCycle() {
  if (isInCycle_ || hasBeenOrWillBeClosed()) return;
  pauseEnds_.cancel();
  isInCycle_ = true;
  isWantedAgain_ = false;
  log_.debug("Starting sync cycle %s for catalog %s", cycles_ + 1, context_.catalogUrl);

  context_.errorCapture = make<ErrorCapture>();
  context_.errorCapture->set("cycleStartTime", LkDate::timeInIso8601FormatWithTimeZone());
  if (error_->valueNow().isTrue()) {
    error_.set(true);
    errorEnds_ = HxTimer::alarmAfter(kErrorStays, [this] { error_.set(false); });
  }
  cycle_ = HxZuSyncCycle::runOneCycleP({context_, cycleState_});
  cycle_.activityE->onDataE([this] { isDownloading_.set(true); });
  cycle_.done->whenResolvedDo([this](const Outcome& outcome) { finishCycle(outcome); })
      ->attachTo(this);
}

void ZuCentralSyncAgent::finishCycle(const Outcome& outcome) {
  if (outcome.isCanceled()) return;
  cycle_.activityE->close();
  isInCycle_ = false;
  errorEnds_.cancel();
  cycles_++;
  if (outcome.isData()) {
    received_ += static_cast<int64_t>(outcome[1].number());
    error_.set({});
  } else {
    cyclesWithError_++;
    error_.set(outcome.message());
    context_.errorCapture->set("cycleEndTime", LkDate::timeInIso8601FormatWithTimeZone());
    context_.errorCapture->set("message", outcome.message());
    recentErrors_.push_back(context_.errorCapture);
    if (recentErrors_.size() > kErrorsLogged) recentErrors_.pop_front();
  }

  const bool didAnything = outcome.isData() && outcome[0].isTrue();
  cyclesWithDidAnything_ += didAnything;
  isDownloading_.set(didAnything);
  updateProgress(didAnything);
  // Retry soon after a first failure, instead of waiting as long as an idle catalog.
  const bool wasPostponing = std::exchange(isPostponing_, !cycleState_->postponed.empty());
  if (didAnything || (isPostponing_ && !wasPostponing)) pause_ = kNoPause;
  const bool hasNews =
      isWantedAgain_ || (outcome.isData() && latestEdit_ >= cycleState_->seenUpTo &&
                         isUploading_->valueNow() == true);
  if (didAnything || hasNews) {
    log_.debug("had sync activity in previous session, scheduling new sync cycle immediately");
    scheduleSyncCycle();
  } else {
    startPause();
  }
}

void ZuCentralSyncAgent::startPause() {
  if (syncNowResolver_) {
    std::exchange(syncNowResolver_, nullptr)
        ->resolve(Outcome::data(true, received_ > receivedBeforeSyncNow_));
    syncNow_ = nullptr;
  }
  pause_ = nextPause(pause_, longestPauseOn(reachability_->valueNow().toText()));
  log_.debug("no sync activity in previous session, delaying for %s seconds", pause_);
  pauseEnds_ = HxTimer::alarmAfter(pause_, [this] {
    log_.debug("sync timer fired for catalog %s", context_.catalogId);
    scheduleSyncCycle();
  });
}

/// Reports how much has been downloaded, and stores it for later agents. Once this device has the
/// whole catalog, the user's other devices learn from it how many documents that is.
void ZuCentralSyncAgent::updateProgress(bool isBusy) {
  const int64_t total = receivedBefore_.value_or(0) + received_;
  const double all = countOnService_.isNumber() ? countOnService_.number() : 0;
  if (!isBusy) {
    progress_.set(1, countOnService_.isNumber() ? countOnService_ : 1);
  } else if (receivedBefore_ && all > 0 && all >= static_cast<double>(total)) {
    progress_.set(static_cast<double>(total) / all, all);
  } else {
    progress_.set(false, {});
  }
  if (receivedBefore_)
    ZuUserSettings::setDownloadBookmarkP(*user_, context_.catalogId, total, !isBusy)
        ->runUntilDone();
}

Promise<Value, Value> ZuCentralSyncAgent::syncNowP() {
  if (!syncNow_) {
    auto [promise, resolver] = LkPromises::promiseP();
    syncNow_ = Promise<Value, Value>(promise);
    syncNowResolver_ = resolver;
    receivedBeforeSyncNow_ = received_;
  }
  isWantedAgain_ = isInCycle_;  // that cycle may already have checked for changes
  scheduleSyncCycle();
  return syncNow_;
}

std::string ZuCentralSyncAgent::DEBUG_statusReport(std::string_view docId) {
  auto found = cycleState_->reports.find(docId);
  if (found == cycleState_->reports.end()) return "(no status report for this photo)";
  return found->second.text + "\n\n" + found->second.traceback.toText() + "\n\n";
}

LogSection ZuCentralSyncAgent::sendDiagnosticLogData() const {
  Table errors;
  for (const auto& error : recentErrors_) errors.append(error->toTable());
  Table body{{"catalogId", context_.catalogId},
             {"catalogUrl", context_.catalogUrl},
             {"hostIsReachable", reachability_},
             {"isInSyncCycle", isInCycle_},
             {"isDownloadingB", isDownloading_},
             {"hasDownloadedSuccessfully", context_.hasDownloadedSuccessfullyB},
             {"rawError", error_},
             {"existsOnZu", context_.existsOnZuB},
             {"accessErrorB", context_.accessErrorB},
             {"serviceAvailable", context_.serviceAvailableB},
             {"downloadPollingInterval", pause_},
             {"currentSyncErrors", isInCycle_ ? Value(context_.errorCapture->toTable()) : Value()},
             {"recentErrors", errors},
             {"syncCycles",
              Table{{"nCycles", cycles_},
                    {"nCyclesWithDidAnything", cyclesWithDidAnything_},
                    {"pctCyclesWithDidAnything", percentage(cyclesWithDidAnything_, cycles_)},
                    {"nCyclesWithError", cyclesWithError_},
                    {"pctCyclesWithError", percentage(cyclesWithError_, cycles_)}}}};
  for (auto [key, table] : {std::pair{"nAlbums", "albums"},
                            {"nSharedAlbums", "space_album"},
                            {"nSharedAssets", "space_asset"},
                            {"nComments", "comment"}})
    body.set(key, context_.indexStore->queryP("SELECT count(*) FROM " + std::string(table))
                      ->mapDataP([](const Rows& rows) { return rows[0].integer(0); }));
  for (auto [key, state] : {std::pair{"refreshOnceAgain_albums", "refreshOnce-1.7+/rels/albums"},
                            {"refreshOnceAgain_spaces", "refreshOnce-1.7+/rels/catalog_spaces"},
                            {"refreshOnce_albums", "refreshOnce+/rels/albums"},
                            {"refreshOnce_spaces", "refreshOnce+/rels/catalog_spaces"}})
    body.set(key, docStore_->localStateP(state));
  return {.name = "Sync Agent (Catalog)",
          .id = "HxZuSyncAgent-" + context_.catalogId,
          .weight = 500,
          .body = body};
}

}  // namespace talvo
