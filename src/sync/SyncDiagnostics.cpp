/*
 * Counts sync cycles, keeps the records of the latest failed ones, and turns both into a section
 * of the diagnostic log. `beginCycle` has to come before `endCycle`, which completes the record
 * that the former made. A record is shared with the caller of `beginCycle`, so what the caller
 * adds during the cycle shows up in the log too. `section` changes nothing and can be called
 * during a cycle or between two.
 */
#include "sync/SyncDiagnostics.h"

#include "core/Format.h"
#include "core/LkLogging.h"
#include "util/LkDate.h"

namespace talvo {

Ref<ErrorCapture> SyncDiagnostics::beginCycle(const std::string& catalogUrl) {
  // `cycles_` counts finished cycles and only rises in `endCycle`, hence the 1 added for the cycle
  // that starts here.
  LkLogging::log("ZuCentralSyncAgent::Download (idle)")
      .debug("Starting sync cycle %s for catalog %s", cycles_ + 1, catalogUrl);
  latest_ = make<ErrorCapture>();
  latest_->set("cycleStartTime", LkDate::timeInIso8601FormatWithTimeZone());
  return latest_;
}

void SyncDiagnostics::endCycle(const Outcome& outcome) {
  constexpr size_t kErrorsKept = 10;
  cycles_++;
  // The first value of a successful outcome tells whether the cycle did anything. `isData` is
  // tested first, since a failure has no such value to read.
  cyclesWithDidAnything_ += outcome.isData() && outcome[0].isTrue();
  // The record of a successful cycle isn't kept: `latest_` holds it only until the next cycle
  // replaces it.
  if (outcome.isData()) return;
  cyclesWithError_++;
  latest_->set("cycleEndTime", LkDate::timeInIso8601FormatWithTimeZone());
  latest_->set("message", outcome.message());
  recentErrors_.push_back(latest_);
  // The eleventh error pushes out the oldest, while `cyclesWithError_` goes on counting all of
  // them.
  if (recentErrors_.size() > kErrorsKept) recentErrors_.pop_front();
}

LogSection SyncDiagnostics::section(const HxZuDownloadTask::Context& context,
                                    const SyncSchedule& schedule,
                                    const SyncProgress& progress) const {
  Table errors;
  for (const auto& error : recentErrors_) errors.append(error->toTable());
  // Whole percents, rounded down: 2 of 3 cycles give 66. Before the first cycle has ended, the
  // early "0" avoids a division by zero.
  auto percentage = [&](int part) {
    return cycles_ == 0 ? "0" : formatText("%02d", 100 * part / cycles_);
  };
  // Read once, so that the flag and `currentSyncErrors` agree. Outside a cycle the latter stays
  // empty; before the first one, `latest_` is still null.
  const bool isInCycle = schedule.isInCycle();
  Table body{{"catalogId", context.catalogId},
             {"catalogUrl", context.catalogUrl},
             {"hostIsReachable", schedule.reachabilityB()},
             {"isInSyncCycle", isInCycle},
             {"isDownloadingB", progress.isDownloading},
             {"hasDownloadedSuccessfully", context.hasDownloadedSuccessfullyB},
             {"rawError", progress.error},
             {"existsOnZu", context.existsOnZuB},
             {"accessErrorB", context.accessErrorB},
             {"serviceAvailable", context.serviceAvailableB},
             {"downloadPollingInterval", schedule.pause()},
             {"currentSyncErrors", isInCycle ? Value(latest_->toTable()) : Value()},
             {"recentErrors", errors},
             {"syncCycles", Table{{"nCycles", cycles_},
                                  {"nCyclesWithDidAnything", cyclesWithDidAnything_},
                                  {"pctCyclesWithDidAnything", percentage(cyclesWithDidAnything_)},
                                  {"nCyclesWithError", cyclesWithError_},
                                  {"pctCyclesWithError", percentage(cyclesWithError_)}}}};
  // The body receives promises of these counts, not numbers, so this method returns without
  // waiting for the index. `count(*)` gives one row even for an empty table, so `rows[0]` exists.
  for (auto [key, table] : {std::pair{"nAlbums", "albums"},
                            {"nSharedAlbums", "space_album"},
                            {"nSharedAssets", "space_asset"},
                            {"nComments", "comment"}})
    body.set(key, context.indexStore->queryP("SELECT count(*) FROM " + std::string(table))
                      ->mapDataP([](const Rows& rows) { return rows[0].integer(0); }));
  for (auto [key, state] : {std::pair{"refreshOnceAgain_albums", "refreshOnce-1.7+/rels/albums"},
                            {"refreshOnceAgain_spaces", "refreshOnce-1.7+/rels/catalog_spaces"},
                            {"refreshOnce_albums", "refreshOnce+/rels/albums"},
                            {"refreshOnce_spaces", "refreshOnce+/rels/catalog_spaces"}})
    body.set(key, context.docStore->localStateP(state));
  return {.name = "Sync Agent (Catalog)",
          .id = "HxZuSyncAgent-" + context.catalogId,
          .weight = 500,
          .body = body};
}

}  // namespace talvo
