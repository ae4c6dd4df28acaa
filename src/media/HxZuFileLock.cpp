#include "media/HxZuFileLock.h"

#include "core/LkLogging.h"
#include "reactive/HxTimer_promises.h"
#include "transfers/WompaMessages.h"
#include "util/LkIdGenerator.h"

namespace talvo {

namespace {

Log& log() { return LkLogging::log("HxZuFileLock"); }

Promise<bool> lockP(const std::string& catalogId, const std::string& path, const std::string& id) {
  log().debug("Requesting lock on file at path %s", path);
  return Catalog::wompa()
      .requestP(WompaMessages::lockFileAtPath(catalogId, path, id))
      ->mapDataP([](bool exists) -> Resolved<bool> {
        if (!exists) return Outcome::error("File no longer exists");
        return true;
      })
      ->observeP([path](const Outcome& outcome) {
        log().debug("File lock request for path %s resolved with status %s result %s", path,
                    outcome.status(), outcome[0]);
      });
}

}  // namespace

HxZuFileLock::HxZuFileLock(const Catalog& catalog, std::string_view path)
    : catalogId_(catalog.getCatalogId()),
      path_(path),
      id_(LkIdGenerator::uuid()),
      locked_(lockP(catalogId_, path_, id_)) {
  if (path_.empty()) throw Error("HxZuFileLock: the path is missing");
  mustClose();
  locked_->runAttachedTo(this);
}

Promise<Ref<HxZuFileLock>> HxZuFileLock::findAndLockP(Ref<Catalog> catalog,
                                                      std::function<Promise<Value>()> findP) {
  constexpr int kMostTries = 50;
  constexpr double kPause = 0.1;
  for (int tries = 1;; tries++) {
    const Value path = co_await findP();
    if (!path.isText()) co_return Outcome::error("There is no file");
    const auto lock = make<HxZuFileLock>(*catalog, path.text());
    const Outcome locked = co_await settled(lock->lockedFilePathP());
    if (locked.isData()) co_return lock;
    lock->close();
    if (tries == kMostTries) co_return locked;
    co_await HxTimer::afterDelayP(kPause);
  }
}

Promise<std::string> HxZuFileLock::lockedFilePathP() const {
  return locked_->mapDataP([path = path_](bool) { return path; });
}

void HxZuFileLock::onClose() {
  log().debug("Releasing lock on file at path %s", path_);
  Catalog::wompa()
      .requestP(WompaMessages::unlockFileAtPath(catalogId_, path_, id_))
      ->runUntilDone();
}

}  // namespace talvo
