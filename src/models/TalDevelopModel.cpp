#include "models/TalDevelopModel.h"

#include "catalog/ZuCatProxies.h"
#include "catalog/ZuDevelopSession.h"
#include "core/Format.h"
#include "core/LkLogging.h"
#include "media/HxZuFileLock.h"
#include "media/HxZuRenditionServer.h"
#include "media/ZuCatOriginals.h"
#include "models/PhotoChanges.h"
#include "reactive/LkReactivePromiseBridge.h"

namespace talvo {

namespace {

using PhotoFiles::Where;

Log& log() { return LkLogging::log("TalDevelopModel"); }

ZuDevelopSession::NewSettings settingsOf(const Table& given) {
  auto text = [&](const char* key, const char* kind) -> std::string {
    if (given[key].isAbsent()) return "";
    if (!given[key].isText())
      throw Error(formatText(
          "ZuDevelopSession:saveAndCloseP: develop %s settings should be a string", kind));
    return given[key].toText();
  };
  auto blob = [&](const char* key) { return Ref<DataBlob>(given[key].as<DataBlob>()); };
  auto number = [&](const char* key) {
    return given[key].isNumber() ? std::optional(given[key].number()) : std::nullopt;
  };
  if (!number("userOrientation")) throw Error("New orientation should be a number");
  ZuDevelopSession::NewSettings settings{.xmpBase = text("xmpBase", "base"),
                                         .xmpLook = text("xmpLook", "look"),
                                         .userOrientation = *number("userOrientation"),
                                         .preview = blob("preview"),
                                         .thumbnail = blob("thumbnail"),
                                         .highDpiThumbnail = blob("highDpiThumbnail"),
                                         .croppedWidth = number("croppedWidth"),
                                         .croppedHeight = number("croppedHeight")};
  // Some hosts send 0 for false.
  if (given["negativeIsInadequate"].isTrue() && given["negativeIsInadequate"] != 0)
    settings.negativeIsInadequate = {
        number("desiredThumbnailWidth").value_or(0), number("desiredThumbnailHeight").value_or(0),
        number("desiredPreviewWidth").value_or(0), number("desiredPreviewHeight").value_or(0)};
  return settings;
}

class Editing final : public Closeable {
 public:
  Editing(const Ref<Catalog>& catalog, std::string assetId)
      : catalog_(catalog),
        assetId_(std::move(assetId)),
        session_(make<ZuDevelopSession>(*catalog, assetId_)) {
    log().debug("GOING IN TO DEVELOP VIEW");
  }
  std::string_view className() const noexcept override { return "TalDevelopModel"; }

  Behavior<Table> valueB() {
    using LkReactivePromiseBridge::promiseToBehavior;
    return LkReactive::tableB(
        Table{{"preview", HxZuRenditionServer::of(*catalog_).previewB(assetId_)},
              {"settings", promiseToBehavior(settingsP())},
              {"originalAndOrProxy", promiseToBehavior(sourceP())}});
  }

  /// Saves the edit. If that fails, the user is told, and the host can send the event again.
  Running<void> applyP(const Table& settings) {
    log().debug("storeSettings");
    if (isSaving_ || isSaved_) throw Error("not currently prepared for multiple saves");
    // Raises an Error if renditions are missing.
    const Promise<void> saved = session_->saveAndCloseP(settingsOf(settings));
    isSaving_ = true;
    return saved->observeP([self = Ref(this)](const Outcome& outcome) {
      log().debug("developSession:saveAndCloseP resolved with status %s - message %s",
                  outcome.status(), outcome[0]);
      self->isSaving_ = false;
      self->isSaved_ = outcome.isData();
      if (self->isSaved_) self->unlock();
      if (outcome.isError()) log().error("Error in 'applyDevelopChanges': " + outcome.message());
      PhotoChanges::reportIfLost(self->catalog_, self->assetId_)(outcome);
    });
  }
  void cancel() {
    unlock();
    if (!isSaving_ && !std::exchange(isSaved_, true)) session_->cancelP();
  }
  void logInfo(const Table& info) { session_->logDevelopSessionInfo(info); }

  Promise<Value> requestOriginalP() {
    return lockedP([this] { return ZuCatOriginals::originalDataPathP(*catalog_, assetId_).pathP; });
  }

 protected:
  void onClose() override {
    cancel();
    session_->close();
  }

 private:
  /// Resolves with the photo's settings; absent if they can't be read.
  Promise<Value> settingsP() {
    const Outcome settings = co_await settled(session_->developSettingsP());
    if (!settings.isData()) co_return Value();
    log().debug("base settings %s", settings[0].table()["xmpBase"]);
    log().debug("look settings %s", settings[0].table()["xmpLook"]);
    co_return settings[0];
  }

  /// Locks the file that `findP` finds, so that it isn't purged while the editor uses it. Resolves
  /// with its path; absent if there is no file.
  Promise<Value> lockedP(std::function<Promise<Value>()> findP) {
    const Outcome locked = co_await settled(HxZuFileLock::findAndLockP(*catalog_, findP));
    if (!locked.isData() || hasBeenOrWillBeClosed()) co_return Value();
    const Ref lock(locked[0].as<HxZuFileLock>());
    locks_.push_back(lock);
    co_return co_await lock->lockedFilePathP();
  }
  void unlock() {
    for (const auto& lock : std::exchange(locks_, {})) lock->close();
  }

  /// Resolves with the file for the editor. Prefers what is on this device. Otherwise downloads a
  /// proxy, which the service may have to make first, or else the original.
  Promise<Table> sourceP() {
    const Value proxy = co_await lockedP([this] {
      return ZuCatProxies::proxyDataPathP(*catalog_, assetId_, Where::onDevice).pathP;
    });
    const Value original = co_await lockedP([this] {
      return ZuCatOriginals::originalDataPathP(*catalog_, assetId_, Where::onDevice).pathP;
    });
    if (proxy.isText() || original.isText())
      co_return Table{{"proxyDNGPath", proxy}, {"encodedImagePath", original}};
    const Outcome fetched = co_await settled(fetchProxyP());
    if (fetched.isData() && fetched[0].isText()) co_return Table{{"proxyDNGPath", fetched[0]}};
    const Value path = co_await requestOriginalP();
    co_return path.isText() ? Table{{"encodedImagePath", path}}
                            : Table{{"error", "encodedImageFailedToFetch"}};
  }
  /// Downloads the photo's proxy and resolves with its path. Absent if the photo is so small that
  /// it needs none.
  Promise<Value> fetchProxyP() {
    const Value path = co_await lockedP([this] {
      return ZuCatProxies::proxyDataPathP(*catalog_, assetId_, Where::anywhere).pathP;
    });
    if (path.isText()) co_return path;
    if (!co_await ZuDevelopSession::wantsProxyP(*catalog_, assetId_)) co_return Value();
    co_return lockedP(
        [this] { return ZuCatProxies::requestZuGenerateProxyP(*catalog_, assetId_); });
  }

  const Ref<Catalog> catalog_;
  const std::string assetId_;
  const Ref<ZuDevelopSession> session_;
  std::vector<Ref<HxZuFileLock>> locks_;
  bool isSaving_ = false, isSaved_ = false;
};

}  // namespace

Ref<HxModel> TalDevelopModel::make(const Ref<Catalog>& catalog, const std::string& assetId,
                                   const std::optional<std::string>& albumId) {
  auto editing = talvo::make<Editing>(catalog, assetId);
  auto model = talvo::make<HxModel>(editing->valueB());
  model->addCloseAction([editing] { editing->close(); });
  model->onEvent("apply(settings)", "saves the edit: its settings, and the pictures made with them",
                 [editing](const Table& settings) { return editing->applyP(settings); });
  model->onEvent("cancel", "ends editing without saving", [editing] { editing->cancel(); });
  model->onEvent("logInfo(info)", "adds information to the diagnostic report",
                 [editing](const Table& info) { editing->logInfo(info); });
  model->onOpen("copyPhoto", "copies the photo; returns the copy's id",
                [=] { return PhotoChanges::copyP(*catalog, assetId, albumId); });
  model->onOpen("requestOriginal",
                "returns the path of the original, after downloading it if necessary",
                [editing] { return AnyPromise(editing->requestOriginalP()); });
  return model;
}

}  // namespace talvo
