#include "media/PhotoBatch.h"

#include "catalog/ZuCatCatalog.h"
#include "catalog/ZuCatSelection.h"
#include "platform/HxPlatformInfo.h"
#include "util/LkSystemNotifications.h"

namespace talvo {

PhotoBatch::PhotoBatch(Catalog& catalog, const Table& ids, std::function<void()> askToResume)
    : handle_(make<ZuCatalogService>(catalog.getCatalogId(), Ref(&catalog.zuUser()))),
      access_(ZuCatCatalog::canAccessB(*handle_)),
      ids_(ids),
      askToResume_(std::move(askToResume)) {
  auto [promise, resolver] = LkPromises::promiseP();
  result_ = promise;
  resolver_ = resolver;
  // A paused batch ends, too, when the user signs out or loses access to the catalog. Otherwise no
  // other batch could start.
  access_->onDataB([this](bool canAccess) {
    if (!canAccess && position_ > 0) next();
  });
  this->catalog().addCloseAction([batch = Weak(this)] {
    if (Ref<PhotoBatch> open = batch.lock()) open->next();
  });
  if (HxPlatformInfo::current().isDesktop) return;
  notices_[0] = LkSystemNotifications::notificationStreamE("didEnterBackground");
  notices_[0]->onDataE([this](const Value&) { enterBackground(); });
  notices_[1] = LkSystemNotifications::notificationStreamE("didBecomeActive");
  notices_[1]->onDataE([this](const Value&) { enterForeground(); });
}

bool PhotoBatch::isShutOut() const {
  if (catalog().hasBeenOrWillBeClosed()) return true;
  // If only the service has deleted the catalog, this device may have the last copies of photos.
  const bool isStillHere =
      access_->valuesNow()[1] == "doesNotExist" && catalog().hasBeenDeletedB()->valueNow() == false;
  return access_->valueNow() == false && !isStillHere;
}

void PhotoBatch::enterForeground() {
  if (isPaused_ && position_ < ids_.length() && askToResume_) askToResume_();
}

void PhotoBatch::next() {
  if (isBusy_ || hasBeenOrWillBeClosed()) return;
  if (position_ == ids_.length()) return end(outcome(nullptr));
  if (isShutOut()) return end(outcome("NoAccess"));
  if (isCanceled_) return end(outcome("Cancelled"));
  if (isPaused_) return;
  isBusy_ = true;
  const std::string id = ids_[++position_].toText();
  processP(id)
      ->observeP([self = Ref(this), id](const Outcome& outcome) {
        self->isBusy_ = false;
        if (outcome.isData() && !self->catalog().hasBeenOrWillBeClosed())
          ZuCatSelection::clearSelectedPhotosP(self->catalog(), Table::list({id}));
        if (self->recordOutcome(id, outcome)) self->next();
      })
      ->runUntilDone();
}

void PhotoBatch::cancel() {
  isCanceled_ = true;
  resume();
}

void PhotoBatch::resume() {
  isPaused_ = false;
  next();
}

void PhotoBatch::end(const Outcome& outcome) {
  Ref<PhotoBatch> alive(this);
  // Closes first, since whoever receives the result may start the next batch.
  close();
  resolver_->resolve(outcome);
}

void PhotoBatch::onClose() {
  for (const Event& notice : notices_)
    if (notice) notice->close();
  progress_->close();
  access_->close();
  handle_->close();
}

}  // namespace talvo
