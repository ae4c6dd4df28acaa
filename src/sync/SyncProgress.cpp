/*
 * Turns the outcomes of sync cycles into values that can be watched. beginCycle and endCycle
 * bracket a cycle; endCycle adds what was received to a running count, from which updateDownloaded
 * derives a fraction and stores a new bookmark. The bookmark in turn supplies the service's total
 * and this device's earlier count.
 */
#include "sync/SyncProgress.h"

namespace talvo {

SyncProgress::SyncProgress(const Ref<ZuUser>& user, std::string catalogId)
    : user_(user),
      catalogId_(std::move(catalogId)),
      bookmark_(ZuUserSettings::getDownloadBookmarkB(*user, catalogId_)) {
  bookmark_->onDataB([this](Value countOnService, int64_t countHere) {
    // Only the first count is kept: later ones can include what this object has stored itself, and
    // received_ would be added twice.
    if (!receivedBefore_) receivedBefore_ = countHere;
    countOnService_ = countOnService;
  });
  for (const AnyBehavior& behavior :
       std::initializer_list<AnyBehavior>{bookmark_, isUploading, isDownloading, downloaded, error})
    addCloseTarget(behavior.get());
}

void SyncProgress::beginCycle() {
  constexpr double kErrorStays = 15;  // seconds
  if (!error->valueNow().isTrue()) return;
  error.set(true);
  errorEnds_ = HxTimer::alarmAfter(kErrorStays, [this] { error.set(false); });
}

void SyncProgress::endCycle(const Outcome& outcome) {
  // An alarm left over from beginCycle would replace the new message with false.
  errorEnds_.cancel();
  error.set(outcome.isData() ? Value() : Value(outcome.message()));
  if (outcome.isData()) received_ += static_cast<int64_t>(outcome[1].number());
  const bool didAnything = outcome.isData() && outcome[0].isTrue();
  isDownloading.set(didAnything);
  updateDownloaded(didAnything);
}

/// Reports how much has been downloaded, and stores it for later agents. Once this device has the
/// whole catalog, the user's other devices learn from it how many documents that is.
void SyncProgress::updateDownloaded(bool isBusy) {
  const int64_t total = receivedBefore_.value_or(0) + received_;
  const double all = countOnService_.isNumber() ? countOnService_.number() : 0;
  if (!isBusy) {
    downloaded.set(1, countOnService_.isNumber() ? countOnService_ : 1);
  } else if (receivedBefore_ && all > 0 && all >= static_cast<double>(total)) {
    // With 3 documents from before, 4 received and 50 in the catalog, this gives 7 / 50 = 0.14.
    downloaded.set(static_cast<double>(total) / all, all);
  } else {
    // Also reached when the total exceeds the service's count, where the fraction would be above
    // 1.
    downloaded.set(false, {});
  }
  // Before the first count has come, this would overwrite the stored one with a sum that lacks it.
  if (receivedBefore_)
    ZuUserSettings::setDownloadBookmarkP(*user_, catalogId_, total, !isBusy)->runUntilDone();
}

}  // namespace talvo
