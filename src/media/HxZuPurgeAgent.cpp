/*
 * Keeps a chain of sessions going: schedulePurgeSession sets an alarm, the alarm runs sessionP,
 * and endSession schedules the next one, even after a failure. isScheduled_ covers both the wait
 * and the run, so sessions don't overlap. Purging everything uses the same chain with shorter
 * pauses; purgingAll_ is its switch and also resolves the promise that callers wait for.
 */
#include "media/HxZuPurgeAgent.h"

#include "core/LkLogging.h"
#include "media/StrayOriginals.h"

namespace talvo {

namespace {

constexpr double kFirstSession = 20;  // seconds
constexpr double kImmediately = 0.01;

Log& log() { return LkLogging::log("HxZuPurgeAgent"); }
Log& timerLog() { return LkLogging::log("HxZuPurgeAgent :: timer"); }

}  // namespace

HxZuPurgeAgent::HxZuPurgeAgent(std::string_view catalogId)
    : catalogId_(catalogId),
      documents_(make<ZuDocStore>(catalogId)),
      index_(make<HxIndexStore>(documents_, "ZuCatalogIndexDefinitions")),
      purgeable_(make<PurgeableFiles>(documents_, index_)),
      strayRenditions_(make<StrayRenditions>(documents_->dataCache(), index_)) {
  log().debug("Creating HxZuPurgeAgent for catalog %s", catalogId_);
  schedulePurgeSession(kFirstSession);
}

void HxZuPurgeAgent::onClose() {
  log().debug("Closing HxZuPurgeAgent for catalog %s", catalogId_);
  // Stops the sessions before closing the stores that they use. The index is built on the
  // documents, so it closes before them.
  nextSession_.cancel();
  session_.clear();
  endPurgeAll(Outcome::error("The purge agent has closed"));
  strayRenditions_->close();
  index_->close();
  documents_->close();
}

// Sessions.

void HxZuPurgeAgent::schedulePurgeSession(double delay) {
  if (hasBeenOrWillBeClosed() || std::exchange(isScheduled_, true)) return;
  timerLog().debug("delay timer for purgeCacheForCatalogP launched :: waiting %s seconds", delay);
  nextSession_ = HxTimer::alarmAfter(delay, [this] {
    timerLog().debug("delay timer for purgeCacheForCatalogP fired");
    sessionP()
        ->whenResolvedDo([this](const Outcome& outcome) { endSession(outcome); })
        ->suppressCloseLogging()
        ->attachTo(this, session_);
  });
}

Promise<void> HxZuPurgeAgent::sessionP() {
  // Read before the first co_await, since the switch can change while purgeP runs. A session that
  // began as an ordinary one can't declare everything purged.
  const bool purgesAll = purgingAll_.get();
  const auto purged = co_await purgeable_->purgeP(purgesAll);
  hasPurged_ = purged.value_or(0) > 0;
  // An absent value ends the purging of everything, while a count, even 0, leaves it on for
  // another session.
  if (purgesAll && !purged) endPurgeAll(Outcome::data(true));
  co_await strayRenditions_->removeP();
  co_await purgeable_->moveToCachesP();
  co_await StrayOriginals::giveBackP(documents_, index_);
}

void HxZuPurgeAgent::endSession(const Outcome& outcome) {
  if (!outcome.isData()) {
    log().error("purgeCacheForCatalog failed with status %s and message %s", outcome.status(),
                outcome.message());
    endPurgeAll(Outcome::error(outcome.message()));
  }
  isScheduled_ = false;
  // While everything is purged, a session that tried 3 files is followed by the next after 0.01
  // seconds, and one that tried none after 40.
  schedulePurgeSession(purgingAll_ && hasPurged_ ? kImmediately : kPause);
}

void HxZuPurgeAgent::setPurgeAllEnabled() {
  if (purgingAll_) return;
  auto [promise, resolver] = LkPromises::promiseP();
  purgingAll_ = resolver;
  purgeFinished_ = Promise<void>(promise);
  purgeable_ = make<PurgeableFiles>(documents_, index_);  // tries all files again
  // Has no effect if an alarm is already set or a session is running. The waiting session, or the
  // one after the running session, then takes up the change.
  schedulePurgeSession(kImmediately);
}

void HxZuPurgeAgent::setPurgeAllDisabled() { endPurgeAll(Outcome::data(true)); }

Promise<void> HxZuPurgeAgent::purgeFinishedP() const {
  return purgingAll_ ? purgeFinished_ : Promise<void>(Outcome::data(true));
}

void HxZuPurgeAgent::endPurgeAll(const Outcome& outcome) {
  if (auto resolver = std::exchange(purgingAll_, nullptr)) resolver->resolve(outcome);
  purgeFinished_ = nullptr;
}

}  // namespace talvo
