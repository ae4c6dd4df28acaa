#include "media/LkExportJpegService.h"

#include "catalog/ZuCatCatalog.h"
#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuCatSelection.h"
#include "core/ModuleRegistry.h"
#include "documents/AssetFields.h"
#include "images/LkExportJpegServiceNativeImp.h"
#include "media/HxZuFileLock.h"
#include "media/ZuCatOriginals.h"
#include "platform/HxCurrentThread.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/HxRequestDispatcher.h"
#include "runtime/HxWorkerThread.h"
#include "runtime/HxZString.h"
#include "util/LkFileUtils.h"
#include "util/LkSystemNotifications.h"

namespace talvo {

namespace {

using LkExportJpegService::Kind;

constexpr const char* kWorker = "LkExportJpegServiceImp";
using Text = std::string_view;
inline constexpr Ask<void(Table target, Text original, Table photo)> kRenderToFile{"renderToFile"};

void startWorker() {
  HxCurrentThread::setThreadPriority(Threads::Priority::low);
  HxRequestDispatcher::onMessage(
      kRenderToFile, [](const Table& target, Text original, const Table& photo) {
        auto text = [](std::optional<std::string_view> value) {
          return value ? std::optional<std::string>(*value) : std::nullopt;
        };
        return LkFileUtils::doForAuthorizedPath(target, [&](const std::string& path) {
          LkExportJpegServiceNativeImp::renderToFile(
              path, std::string(original),
              {.develop = photo["develop"].isTable() ? photo["develop"].table() : Table(),
               .caption = text(AssetFields::caption.in(photo)),
               .captureDate = text(AssetFields::captureDate.in(photo))});
          return Outcome::data(true);
        });
      });
}

/// "IMG_0042 Edited.JPG" for a photo with edits. What is rendered is a JPEG, whatever it was.
std::string nameOf(const Table& photo, bool isRendered) {
  std::string name = ZuCatHelperFns::importFileNameFromPhotoInfo(photo);
  if (!isRendered) return name;
  const size_t dot = name.rfind('.');
  std::string stem = name.substr(0, dot == 0 ? name.npos : dot);
  std::string extension = dot == name.npos || dot == 0 ? ".jpg" : name.substr(dot);
  if (!LkFileUtils::pathHasExtension(name, {"jpg", "jpeg", "jpe"})) extension = ".jpg";
  if (photo["develop"].isTable())
    stem += HxZString::fromZString("$$$/ExportService/Edited= Edited");
  return stem + extension;
}

class Run final : public Closeable {
 public:
  Run(ZuCatalogServiceImp& catalog, const Table& assetIds, std::string folder, Kind kind,
      std::function<void()> askToResume)
      : handle_(make<ZuCatalogService>(catalog.getCatalogId(), Ref(&catalog.zuUser()))),
        access_(ZuCatCatalog::canAccessB(*handle_)),
        assetIds_(assetIds),
        folder_(std::move(folder)),
        kind_(kind) {
    auto [promise, resolver] = LkPromises::promiseP();
    result_ = promise;
    resolver_ = resolver;
    if (HxPlatformInfo::current().isDesktop) return;
    notices_[0] = LkSystemNotifications::notificationStreamE("didEnterBackground");
    notices_[0]->onDataE([this](Value) { pause(); });
    notices_[1] = LkSystemNotifications::notificationStreamE("didBecomeActive");
    notices_[1]->onDataE([this, askToResume](Value) {
      if (isPaused_ && askToResume) askToResume();
    });
  }
  std::string_view className() const noexcept override { return "LkExportHandler"; }

  LkExportJpegService::Export given() const {
    return {result_, progress_->relayB(), fileName_->relayB()};
  }

  void next() {
    if (isBusy_ || hasBeenOrWillBeClosed()) return;
    if (place_ == assetIds_.length()) return end(Outcome::data(tally(), true));
    if (access_->valueNow() == false) return end(Outcome("error", Values{tally(), "NoAccess"}));
    if (isCanceled_) return end(Outcome("error", Values{tally(), "Cancelled"}));
    if (isPaused_) return;
    isBusy_ = true;
    const std::string id = assetIds_[++place_].toText();
    ZuCatPhotoInfo::photoInfoP(*handle_, id)
        ->mapDataP([self = Ref(this), id](Table photo) {
          self->progress_.set(static_cast<double>(self->place_));
          return self->exportP(id, photo);
        })
        ->observeP([self = Ref(this), id](const Outcome& outcome) {
          self->note(id, outcome);
          self->isBusy_ = false;
          self->next();
        })
        ->runUntilDone();
  }

  void cancel() {
    isCanceled_ = true;
    resume();
  }
  void pause() { isPaused_ = true; }
  void resume() {
    isPaused_ = false;
    next();
  }

 protected:
  void onClose() override;

 private:
  AnyPromise exportP(const std::string& id, const Table& photo) {
    const bool isRendered = kind_ == Kind::photo && photo["video"].isAbsent();
    fileName_.set(nameOf(photo, isRendered));
    const Table target{{"folder", folder_},
                       {"filename", nameOf(photo, isRendered)},
                       {"collisionBehavior", "GenerateUniqueName"}};
    if (!ZuCatOriginals::originalAvailable(photo))
      return LkPromises::resolvedPromiseP(Outcome::error("originalUnavailable"));
    return ZuCatOriginals::originalDataPathP(*handle_, id)
        .pathP->mapP(
            [self = Ref(this), target, photo, isRendered](const Outcome& path) -> Resolution {
              if (!path.isData() || !path[0].isText()) return Outcome::error("networkError");
              auto lock = make<HxZuFileLock>(*self->handle_, path[0].text());
              return lock->lockedFilePathP()
                  ->mapP([=](const Outcome& locked) -> Resolution {
                    if (!locked.isData()) return Outcome::error("networkError");
                    return self->writeP(target, locked[0].toText(), photo, isRendered);
                  })
                  ->observeP([lock](const Outcome&) { lock->close(); });
            });
  }

  AnyPromise writeP(const Table& target, const std::string& original, const Table& photo,
                    bool isRendered) {
    if (isRendered) return worker_->requestP(kRenderToFile(target, original, photo));
    return LkPromises::resolvedPromiseP(LkFileUtils::copyToUniquelyNamedFile(original, target));
  }

  void note(const std::string& id, const Outcome& outcome) {
    if (outcome.isData()) {
      completed_.append(id);
      ZuCatSelection::clearSelectedPhotosP(*handle_, Table::list({id}));
    } else {
      const std::string why = outcome.message();
      failures_[why == "originalUnavailable" || why == "networkError" ? why : "miscError"]++;
    }
  }
  Table tally() const {
    Table counts{{"completed", completed_.length()}, {"completedAssets", completed_}};
    for (const char* why : {"originalUnavailable", "networkError", "miscError"}) {
      auto found = failures_.find(why);
      counts.set(why, found == failures_.end() ? 0 : found->second);
    }
    return counts;
  }
  void end(const Outcome& outcome) {
    Ref<Run> alive(this);
    resolver_->resolve(outcome);
    close();
  }

  const Ref<ZuCatalogService> handle_;
  const AnyBehavior access_;
  const Table assetIds_;
  const std::string folder_;
  const Kind kind_;
  const Ref<HxWorkerThread> worker_ = make<HxWorkerThread>(kWorker);
  Event notices_[2];
  AnyPromise result_;
  Ref<LkPromiseResolver> resolver_;
  const Variable<double> progress_{0};
  const Variable<Value> fileName_;
  size_t place_ = 0;
  bool isBusy_ = false, isPaused_ = false, isCanceled_ = false;
  Table completed_;
  std::map<std::string, size_t> failures_;
};

struct Current final : ModuleState {
  static Ref<Run>& run() { return Universe::current().state<Current>().run_; }
  void letGo() override {
    if (auto open = std::exchange(run_, nullptr)) open->close();
  }
  Ref<Run> run_;
};

void Run::onClose() {
  if (Current::run().get() == this) Current::run() = nullptr;
  for (const Event& notice : notices_)
    if (notice) notice->close();
  access_->close();
  progress_->close();
  fileName_->close();
  worker_->close();
  handle_->close();
}

}  // namespace

LkExportJpegService::Export LkExportJpegService::exportMultiplePhotosP(
    ZuCatalogServiceImp& catalog, const Table& assetIds, const std::string& folder, Kind kind,
    std::function<void()> askToResume) {
  auto ended = [](Outcome outcome) {
    return Export{LkPromises::resolvedPromiseP(std::move(outcome)), Variable<double>(0),
                  Variable<Value>()};
  };
  if (assetIds.empty()) return ended(Outcome::data(true));
  if (Current::run()) return ended(Outcome::error("another_export_in_progress"));
  auto run = make<Run>(catalog, assetIds, folder, kind, std::move(askToResume));
  Current::run() = run;
  Export given = run->given();
  run->next();
  return given;
}

void LkExportJpegService::cancelMultipleExport() {
  if (Ref<Run> run = Current::run()) run->cancel();
}
void LkExportJpegService::pauseMultipleExport() {
  if (Ref<Run> run = Current::run()) run->pause();
}
void LkExportJpegService::resumeMultipleExport() {
  if (Ref<Run> run = Current::run()) run->resume();
}

void LkExportJpegService::addWorkerTo(ModuleRegistry& registry) {
  registry.add(kWorker, [](Module&) { startWorker(); });
}

}  // namespace talvo
