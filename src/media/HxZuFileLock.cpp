/*
 * Requests the lock by a message as soon as the object is made, and gives it back by another when
 * it closes. Both carry the same new ID, so an object releases its own lock and not that of
 * another reader of the file.
 */
#include "media/HxZuFileLock.h"

#include "core/LkLogging.h"
#include "reactive/HxTimer_promises.h"
#include "transfers/WompaMessages.h"
#include "util/LkIdGenerator.h"

namespace talvo {

namespace {

Log& log() { return LkLogging::log("HxZuFileLock"); }

/// Resolves with the path once the file is locked.
Promise<std::string> lockP(std::string catalogId, std::string path, std::string id) {
  log().debug("Requesting lock on file at path %s", path);
  Outcome locked = co_await settled(
      Catalog::wompa().requestP(WompaMessages::lockFileAtPath(catalogId, path, id)));
  // A request can succeed with the value false. It becomes an error here, so callers have just one
  // kind of failure to handle.
  if (locked[0] == false) locked = Outcome::error("File no longer exists");
  log().debug("File lock request for path %s resolved with status %s result %s", path,
              locked.status(), locked[0]);
  co_return locked.isData() ? Outcome::data(path) : locked;
}

}  // namespace

// The initializer of locked_ reads the three members before it, so it must stay declared after
// them.
HxZuFileLock::HxZuFileLock(const Catalog& catalog, std::string_view path)
    : catalogId_(catalog.getCatalogId()),
      path_(path),
      id_(LkIdGenerator::uuid()),
      locked_(lockP(catalogId_, path_, id_)) {
  if (path_.empty()) throw Error("HxZuFileLock: the path is missing");
  mustClose();
  locked_->runAttachedTo(this);
}

Promise<Ref<HxZuFileLock>> HxZuFileLock::findAndLockP(Catalog& catalog,
                                                      std::function<Promise<Value>()> findP) {
  constexpr int kMostTries = 50;
  constexpr double kPause = 0.1;
  // Asks findP for the path on each try, as the file may have moved. With 50 tries and 49 pauses
  // of 0.1 seconds, it gives up after about 5 seconds plus the time that the requests take.
  for (int tries = 1;; tries++) {
    const Value path = co_await findP();
    if (!path.isText()) co_return Outcome::error("There is no file");
    const auto lock = make<HxZuFileLock>(catalog, path.text());
    const Outcome locked = co_await settled(lock->lockedFilePathP());
    if (locked.isData()) co_return lock;
    lock->close();
    if (tries == kMostTries) co_return locked;
    co_await HxTimer::afterDelayP(kPause);
  }
}

void HxZuFileLock::onClose() {
  log().debug("Releasing lock on file at path %s", path_);
  Catalog::wompa()
      .requestP(WompaMessages::unlockFileAtPath(catalogId_, path_, id_))
      ->runUntilDone();
}

}  // namespace talvo
