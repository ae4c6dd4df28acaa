/*
 * Carries one import request from its start to its close and resolves the promise that the caller
 * waits for. Each processed item raises a count, and once the adding of items has ended and the
 * count reaches the total, the request closes itself. Loss of access or a change of user closes it
 * earlier through the same onClose. An item that is still in work then keeps the catalog open
 * until finishedOneImport.
 */
#include "import/LkImportHandler.h"

#include "catalog/ZuCatCatalog.h"
#include "core/LkLogging.h"

namespace talvo {

LkImportHandler::LkImportHandler(const std::string& catalogId, const std::string& userId, Kind kind,
                                 std::shared_ptr<LkImportStats::Run> run)
    : catalog_(make<ZuCatalogService>(catalogId, ZuUser::make(userId))),
      kind_(kind),
      run_(std::move(run)),
      access_(ZuCatCatalog::canAccessB(*catalog_)),
      isCurrentUser_(catalog().zuUser().isCurrentUserB()) {
  // The promise is set up before the subscriptions below, since their handlers can close the
  // request and onClose needs resolver_.
  auto [promise, resolver] = LkPromises::promiseP();
  resolver_ = resolver;
  request_ = Promise<bool>(promise)->runUntilDoneP();
  access_->onDataB([this](bool canAccess, const std::optional<std::string>& reason) {
    // It may be temporary that the service doesn't know the catalog, and imported photos stay on
    // this device.
    if (canAccess || reason == "doesNotExist") return;
    LkLogging::log("LkImportJpegService")
        .info("Can't access import catalog any more; shutting down import");
    close();
  });
  isCurrentUser_->onDataB([this](bool isCurrent) {
    if (!isCurrent) close();
  });
}

void LkImportHandler::finishedOneImport() {
  isInWork_ = false;
  processed_++;
  // Until all items are queued total_ still grows, so tenths of it would mean nothing.
  if (areAllQueued_) run_->recordProgress(processed_, total_);
  closeIfDone();
  // After an early close, onClose has left the catalog open for this item, so it has to be closed
  // here.
  if (hasBeenOrWillBeClosed()) catalog_->close();
}

void LkImportHandler::markAllQueued() {
  areAllQueued_ = true;
  closeIfDone();
}

void LkImportHandler::closeIfDone() {
  // The counts alone don't suffice: 2 of 2 items may be processed while a third is yet to be
  // added. A request without items closes in markAllQueued, as 0 >= 0.
  if (areAllQueued_ && processed_ >= total_) close();
}

void LkImportHandler::onClose() {
  run_->endTimedCheckpoints();
  access_->close();
  isCurrentUser_->close();
  if (!isInWork_) catalog_->close();
  resolver_->resolve(Outcome::data(true));
}

}  // namespace talvo
