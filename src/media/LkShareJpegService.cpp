/*
 * Shares photos by handing their previews to a worker, which opens a mail for "email" and refuses
 * other services. For each photo of a batch, `processP` fetches caption and preview and sends them
 * to the worker, and `recordOutcome` then keeps the id or the error and decides whether the batch
 * goes on. `outcome` builds the final result from what was kept. Trips to the background are
 * handled apart, because the user may have left to sign in: the batch then resumes by itself once
 * the service is authorized.
 */
#include "media/LkShareJpegService.h"

#include "catalog/ZuCatCaptions.h"
#include "core/Contains.h"
#include "core/LkLogging.h"
#include "core/ModuleRegistry.h"
#include "media/HxZuRenditionServer.h"
#include "media/PhotoBatch.h"
#include "media/TemporaryFolder.h"
#include "platform/HxCurrentThread.h"
#include "platform/Mail.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

using Text = std::string_view;
using Share = Ask<void(Text service, Ref<DataBlob> jpeg, std::optional<std::string> title)>;
constexpr Share kShareToService{"shareToService"};
constexpr Share kSinglePhotoShareToService{"singlePhotoShareToService"};
constexpr Ask<std::string(Text service)> kAuthenticationStatus{"serviceAuthenticationStatus"};

const char* statusOf(std::string_view service) {
  return service == "email" ? "authorized" : "unauthorized";
}

/// Opens a new mail with the photo. The mail program reads the file only when the user sends the
/// mail, so the file stays in the caches folder for a day.
Outcome mail(const DataBlob& jpeg, const std::string& title) {
  Outcome folder = temporaryFolder("Shared");
  if (!folder.isData()) return folder;
  // Each photo asks for the same name, and earlier mails may still be waiting to be sent, so a
  // unique name keeps their files from being overwritten.
  Outcome file = LkFileUtils::saveToUniquelyNamedFile(
      jpeg.view(), LkPathUtils::child(folder[0].text(), "photo.jpg"));
  if (!file.isData()) return file;
  if (Universe::current().process().platform<Mail>().compose(title, file[0].toText()))
    return Outcome::data(true);
  return Outcome::error("There is no program for mail");
}

void startWorker() {
  HxCurrentThread::setThreadPriority(Threads::Priority::low);
  HxRequestDispatcher::onMessage(kAuthenticationStatus,
                                 [](Text service) { return std::string(statusOf(service)); });
  for (const Share& share : {kShareToService, kSinglePhotoShareToService})
    HxRequestDispatcher::onMessage(share,
                                   [](Text service, const Ref<DataBlob>& jpeg,
                                      const std::optional<std::string>& title) -> Outcome {
                                     // `Text` makes this compare the characters. Two plain `const
                                     // char*` would be compared by address.
                                     if (statusOf(service) != Text("authorized"))
                                       return Outcome::error("unauthorized");
                                     return mail(*jpeg, title.value_or(""));
                                   });
}

class ShareBatch final : public PhotoBatch {
 public:
  static constexpr const char* kWorker = "LkShareJpegServiceImp";

  ShareBatch(Catalog& catalog, std::string_view service, const Table& photoIds,
             std::function<void()> askToResume)
      : PhotoBatch(catalog, photoIds, std::move(askToResume)), service_(service) {}
  std::string_view className() const noexcept override { return "LkShareHandler"; }
  LkShareJpegService::Sharing progressAndResult() const { return {resultP(), progressB()}; }

 protected:
  AnyPromise processP(std::string id) override {
    // `settled` turns a failure into a value, so a photo whose caption can't be read is still
    // shared, just without a title.
    const Outcome caption = co_await settled(ZuCatCaptions::getAssetCaptionP(catalog(), id));
    const auto title =
        caption.isData() && caption[0].isText() ? std::optional(caption[0].toText()) : std::nullopt;
    const Outcome preview =
        co_await settled(HxZuRenditionServer::of(catalog()).encodedPreviewP(id, /*asStored=*/true));
    const Ref<DataBlob> jpeg(preview.isData() ? preview[0].as<DataBlob>() : nullptr);
    // Without a preview the worker isn't asked at all, and the reason depends on the connection at
    // this moment.
    if (!jpeg) co_return Outcome::error(reasonForNoPreview());
    co_return LkShareJpegService::shareToServiceP(service_, jpeg, title);
  }
  bool recordOutcome(const std::string& id, const Outcome& outcome) override {
    // Comes before the outcome is examined, so that failed photos count as processed too.
    showProgress();
    if (outcome.isData()) {
      shared_.append(id);
      return true;
    }
    lastError_ = outcome.message();
    LkLogging::log("LkShareJpegService")
        .debug("Multi-Share: Failed to share image #%s, error: %s", position(), lastError_);
    // Any other error is only remembered, and the next photo gets its turn. If the second of three
    // photos fails with "PreviewUnavailable", the batch ends as an error with the ids of the first
    // and third and this reason.
    constexpr Text kEndsAll[] = {"Cancelled", "NoAccess", "NoNetwork"};
    if (!contains(kEndsAll, lastError_)) return true;
    // `this->` is needed because the parameter hides the method of the same name.
    end(this->outcome(lastError_.c_str()));
    return false;
  }
  Outcome outcome(const char* reason) const override {
    if (reason) return Outcome("error", Values{shared_, reason});
    // A later success doesn't clear `lastError_`, so one failed photo is enough to make the whole
    // result an error.
    if (!lastError_.empty()) return Outcome("error", Values{shared_, lastError_});
    return Outcome::data(shared_, true);
  }
  void enterBackground() override {
    // The status is noted on leaving, because on return it tells whether the user may have gone to
    // sign in.
    PhotoBatch::enterBackground();
    updateAuthorizationP()->runUntilDone();
  }
  void enterForeground() override {
    // The base class isn't called for an unauthorized service, so `askToResume` stays silent. The
    // batch either resumes by itself or remains paused.
    if (!isUnauthorized_) return PhotoBatch::enterForeground();
    resumeOnceAuthorizedP()->runUntilDone();
  }

 private:
  Promise<void> updateAuthorizationP() {
    isUnauthorized_ =
        co_await LkShareJpegService::serviceAuthenticationStatusP(service_) == "unauthorized";
  }
  Promise<void> resumeOnceAuthorizedP() {
    // Asks again, as the user may have signed in meanwhile. If not, the flag stays set and the
    // next return to the app tries once more.
    co_await updateAuthorizationP();
    if (!isUnauthorized_) resume();
  }
  const char* reasonForNoPreview() const {
    // A value that isn't text counts as no connection, just like the two states named below.
    const Value connection = catalog().zuHostIsReachableB()->valueNow();
    const bool isReachable =
        connection.isText() && connection != "unreachable" && connection != "interventionRequired";
    return isReachable ? "PreviewUnavailable" : "NoNetwork";
  }

  const std::string service_;
  Table shared_;
  std::string lastError_;
  bool isUnauthorized_ = false;  // when the user left the app
};

using Current = CurrentBatch<ShareBatch>;

}  // namespace

std::optional<LkShareJpegService::Sharing> LkShareJpegService::shareMultiplePhotosP(
    Catalog& catalog, std::string_view service, const Table& photoIds,
    std::function<void()> askToResume) {
  // Checked before the list, so an unknown service raises an Error even when there are no photos.
  constexpr Text kServices[] = {"facebook", "flickr", "email"};
  if (!contains(kServices, service))
    throw Error("Photos can't be shared with " + std::string(service));
  if (photoIds.empty()) return std::nullopt;
  return Current::begin(catalog, service, photoIds, std::move(askToResume));
}

void LkShareJpegService::cancelMultipleShare() { Current::cancel(); }
void LkShareJpegService::pauseMultipleShare() { Current::pause(); }
void LkShareJpegService::resumeMultipleShare() { Current::resume(); }

Promise<std::string> LkShareJpegService::serviceAuthenticationStatusP(std::string_view service) {
  // Goes straight to the worker and not through a batch, so it can be asked when nothing is being
  // shared.
  return Current::worker().requestP(kAuthenticationStatus(service));
}
Promise<void> LkShareJpegService::shareToServiceP(std::string_view service,
                                                  const Ref<DataBlob>& jpeg,
                                                  const std::optional<std::string>& title) {
  return Current::worker().requestP(kShareToService(service, jpeg, title));
}
Promise<void> LkShareJpegService::singlePhotoShareToServiceP(
    std::string_view service, const Ref<DataBlob>& jpeg, const std::optional<std::string>& title) {
  return Current::worker().requestP(kSinglePhotoShareToService(service, jpeg, title));
}

void LkShareJpegService::addWorkerTo(ModuleRegistry& registry) {
  registry.add(ShareBatch::kWorker, [](Module&) { startWorker(); });
}

}  // namespace talvo
