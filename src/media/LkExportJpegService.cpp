#include "media/LkExportJpegService.h"

#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuCatSelection.h"
#include "core/ModuleRegistry.h"
#include "documents/AssetFields.h"
#include "images/LkExportJpegServiceNativeImp.h"
#include "media/HxZuFileLock.h"
#include "media/PhotosInTurn.h"
#include "media/ZuCatImport.h"
#include "media/ZuCatOriginals.h"
#include "platform/HxCurrentThread.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/HxRequestDispatcher.h"
#include "runtime/HxWorkerThread.h"
#include "runtime/HxZString.h"
#include "util/HxDigest.h"
#include "util/LkFileUtils.h"

namespace talvo {

namespace {

using LkExportJpegService::Kind;

constexpr const char* kWorker = "LkExportJpegServiceImp";
using Text = std::string_view;
/// Gives the SHA-256 of the file.
inline constexpr Ask<std::string(Table target, Text original, Table photo)> kRenderToFile{
    "renderToFile"};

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
          return Outcome::data(HxDigest::digestFile(path, "SHA256").hex);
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

class Run final : public PhotosInTurn {
 public:
  Run(ZuCatalogServiceImp& catalog, const Table& assetIds, std::string folder, Kind kind,
      std::function<void()> askToResume)
      : PhotosInTurn(catalog, assetIds, std::move(askToResume)),
        folder_(std::move(folder)),
        kind_(kind) {
    // A new machine may have no folder for pictures. What else is wrong with it, each photo tells.
    (void)LkFileUtils::mkdir(folder_);
  }
  std::string_view className() const noexcept override { return "LkExportHandler"; }

  LkExportJpegService::Export given() const {
    return {resultP(), progress_->relayB(), fileName_->relayB()};
  }

 protected:
  AnyPromise takeP(const std::string& id) override {
    return ZuCatPhotoInfo::photoInfoP(catalog(), id)->mapDataP([self = Ref(this), id](Table photo) {
      self->progress_.set(static_cast<double>(self->place()));
      return self->exportP(id, photo);
    });
  }
  bool note(const std::string& id, const Outcome& outcome) override {
    if (outcome.isData()) {
      completed_.append(id);
      ZuCatSelection::clearSelectedPhotosP(catalog(), Table::list({id}));
    } else {
      const std::string why = outcome.message();
      failures_[why == "originalUnavailable" || why == "networkError" ? why : "miscError"]++;
    }
    return true;
  }
  Outcome outcome(const char* reason) const override {
    Table tally{{"completed", completed_.length()}, {"completedAssets", completed_}};
    for (const char* why : {"originalUnavailable", "networkError", "miscError"}) {
      auto found = failures_.find(why);
      tally.set(why, found == failures_.end() ? 0 : found->second);
    }
    return reason ? Outcome("error", Values{tally, reason}) : Outcome::data(tally, true);
  }
  void onClose() override {
    PhotosInTurn::onClose();
    progress_->close();
    fileName_->close();
    worker_->close();
  }

 private:
  AnyPromise exportP(const std::string& id, const Table& photo) {
    const bool isRendered = kind_ == Kind::photo && photo["video"].isAbsent();
    fileName_.set(nameOf(photo, isRendered));
    const Table target{{"folder", folder_},
                       {"filename", nameOf(photo, isRendered)},
                       {"collisionBehavior", "GenerateUniqueName"}};
    if (!ZuCatOriginals::originalAvailable(photo))
      return LkPromises::resolvedPromiseP(Outcome::error("originalUnavailable"));
    return ZuCatOriginals::originalDataPathP(catalog(), id)
        .pathP->mapP(
            [self = Ref(this), target, photo, isRendered](const Outcome& path) -> Resolution {
              if (!path.isData() || !path[0].isText()) return Outcome::error("networkError");
              auto lock = make<HxZuFileLock>(self->catalog(), path[0].text());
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
    if (isRendered)
      return worker_->requestP(kRenderToFile(target, original, photo))
          ->mapDataP([self = Ref(this)](const std::string& sha256) {
            self->keepOutOfImports(sha256);
            return true;
          });
    Outcome copied = LkFileUtils::copyToUniquelyNamedFile(original, target);
    if (copied.isData()) keepOutOfImports(AssetFields::sha256.in(photo).value_or(""));
    return LkPromises::resolvedPromiseP(copied);
  }
  /// What a phone saves comes to its photo library, from which it imports by itself.
  void keepOutOfImports(std::string_view sha256) const {
    constexpr size_t kDigits = 64;  // another member's document may say anything
    if (HxPlatformInfo::current().isDesktop || sha256.size() != kDigits) return;
    ZuCatImport::recordAutoImportSha256(catalog(), sha256);
  }

  const std::string folder_;
  const Kind kind_;
  const Ref<HxWorkerThread> worker_ = make<HxWorkerThread>(kWorker);
  const Variable<double> progress_{0};
  const Variable<Value> fileName_;
  Table completed_;
  std::map<std::string, size_t> failures_;
};

using Current = OnlyRun<Run>;

}  // namespace

LkExportJpegService::Export LkExportJpegService::exportMultiplePhotosP(
    ZuCatalogServiceImp& catalog, const Table& assetIds, const std::string& folder, Kind kind,
    std::function<void()> askToResume) {
  auto ended = [](Outcome outcome) {
    return Export{LkPromises::resolvedPromiseP(std::move(outcome)), Variable<double>(0),
                  Variable<Value>()};
  };
  if (assetIds.empty()) return ended(Outcome::data(true));
  Ref<Run> run = Current::begin(catalog, assetIds, folder, kind, std::move(askToResume));
  if (!run) return ended(Outcome::error("another_export_in_progress"));
  Export given = run->given();
  run->next();
  return given;
}

void LkExportJpegService::cancelMultipleExport() {
  if (Ref<Run> run = Current::current()) run->cancel();
}
void LkExportJpegService::pauseMultipleExport() {
  if (Ref<Run> run = Current::current()) run->pause();
}
void LkExportJpegService::resumeMultipleExport() {
  if (Ref<Run> run = Current::current()) run->resume();
}

void LkExportJpegService::addWorkerTo(ModuleRegistry& registry) {
  registry.add(kWorker, [](Module&) { startWorker(); });
}

}  // namespace talvo
