/*
 * Exports photos and videos into a folder or the phone's photo library, either as their originals
 * or as JPEGs with the edits applied. `exportMultiplePhotosP` starts a batch, which looks up each
 * photo, locks its original, and sends the slow file work to a worker thread as messages. The
 * worker's handlers, registered by `startWorker`, render or copy and answer with an outcome. The
 * batch counts these outcomes and reports the tally at the end. For the library, it also records
 * what it saved, so that automatic import skips it.
 */
#include "media/LkExportJpegService.h"

#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuCatImport_duplicates.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "core/Contains.h"
#include "core/ModuleRegistry.h"
#include "documents/AssetFields.h"
#include "images/LkExportJpegServiceNativeImp.h"
#include "media/HxZuFileLock.h"
#include "media/LkAssetsLibraryExportService.h"
#include "media/PhotoBatch.h"
#include "media/ZuCatOriginals.h"
#include "platform/HxCurrentThread.h"
#include "runtime/HxZString.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"

namespace talvo {

namespace {

using LkExportJpegService::Kind;

using Text = std::string_view;
// The sender and the handler of a message share one constant, so a change of its parameters
// concerns `startWorker` as well as the function that sends it.
constexpr Ask<void(Table target, Text original, Table photo, bool withCaptureDate)> kRenderToFile{
    "renderToFile"};
constexpr Ask<void(Table target, Text original)> kCopyToFile{"copyToFile"};
/// Returns the URL in the photo library, and the SHA-256 of the saved file.
constexpr Ask<Promise<std::string, std::string>(Text original, Table photo, bool applyEdits)>
    kSaveToCameraRoll{"saveToCameraRoll"};

// Picks out what rendering needs from the document. The texts are copied because the fields give
// views, and an absent one stays absent instead of becoming empty.
LkExportJpegServiceNativeImp::Photo describe(const Table& photo) {
  auto text = [](std::optional<std::string_view> value) {
    return value ? std::optional<std::string>(*value) : std::nullopt;
  };
  return {.develop = photo["develop"].tableOrEmpty(),
          .caption = text(AssetFields::caption.in(photo)),
          .captureDate = text(AssetFields::captureDate.in(photo))};
}

/// Returns the name of the exported file, such as "IMG_0042 Edited.JPG" for a photo with edits. A
/// rendered photo gets the extension of a JPEG, whatever the format of its original.
std::string nameOf(const Table& photo, bool isRendered) {
  std::string name = ZuCatHelperFns::importFileNameFromPhotoInfo(photo);
  if (!isRendered) return name;
  // A dot at the start doesn't begin an extension. "IMG_0042.CR2" becomes "IMG_0042.jpg", "scan"
  // becomes "scan.jpg", and "IMG_0042.JPG" keeps its capitals.
  const size_t dot = name.rfind('.');
  std::string stem = name.substr(0, dot == 0 ? name.npos : dot);
  std::string extension = dot == name.npos || dot == 0 ? ".jpg" : name.substr(dot);
  if (!LkFileUtils::pathHasExtension(name, {"jpg", "jpeg", "jpe"})) extension = ".jpg";
  // A photo can be rendered without having edits, and then its name gets no addition.
  if (photo["develop"].isTable())
    stem += HxZString::fromZString("$$$/ExportService/Edited= Edited");
  return stem + extension;
}

/// Replaces the characters that memory cards and other disks don't allow in names.
std::string withoutForbiddenCharacters(std::string name) {
  // The bytes of letters such as "é" are negative where `char` is signed. Without the first
  // comparison they would count as control characters and be replaced.
  std::ranges::replace_if(
      name, [](char c) { return (c >= 0 && c < ' ') || contains(Text("\"*:<>?\\|"), c); }, '_');
  return name;
}

/// Makes the file appear among the latest ones in its folder, by its modification date. Its
/// creation date remains that of the original, since the file may not contain any date.
void showAsNew(const std::string& path, double created) {
  const std::string made = LkDate::formatDateTimeAsLocal(created);
  const std::string now = LkDate::formatDateTimeAsLocal(LkDate::timeNow());
  // The modification date is changed only if the creation date could be set. A failure is ignored,
  // since the file itself is already exported.
  if (LkFileUtils::setFileAttributesAtPath(path, {.fileCreationDate = made}).isData())
    (void)LkFileUtils::setFileAttributesAtPath(path, {.fileModificationDate = now});
}

// The dates go to the path that the copy really got, which may differ from the target's name. The
// error text isn't one of `kReasons`, so the batch counts it as "miscError".
Outcome copyToFile(const Table& target, const std::string& original) {
  const auto file = LkFileUtils::fileAttributesAtPath(original);
  const Outcome copied = LkFileUtils::copyToUniquelyNamedFile(original, target);
  if (!copied.isData()) return Outcome::error("Error copying original");
  if (file && file->fileCreationDate) showAsNew(copied[0].toText(), *file->fileCreationDate);
  return Outcome::data(true);
}

// Runs on the worker's own thread. The low priority keeps a long export from slowing down the rest
// of the app.
void startWorker() {
  HxCurrentThread::setThreadPriority(Threads::Priority::low);
  HxRequestDispatcher::onMessage(kRenderToFile, [](const Table& target, const std::string& original,
                                                   const Table& photo, bool withCaptureDate) {
    auto facts = describe(photo);
    // The date is taken out of the facts, so the renderer is told of none.
    if (!withCaptureDate) facts.captureDate = std::nullopt;
    return LkFileUtils::doForAuthorizedPath(target, [&](const std::string& path) {
      LkExportJpegServiceNativeImp::renderToFile(path, original, facts);
      return Outcome::data(true);
    });
  });
  HxRequestDispatcher::onMessage(kCopyToFile, &copyToFile);
  HxRequestDispatcher::onMessage(kSaveToCameraRoll, [](const std::string& original,
                                                       const Table& photo, bool applyEdits) {
    using namespace LkAssetsLibraryExportService;
    const std::string name = nameOf(photo, applyEdits);
    // An unedited original is copied as a file and needn't fit into memory, while a rendered photo
    // is saved from its bytes.
    if (!applyEdits) return saveAsset(name, original);
    return saveAsset(name, *LkExportJpegServiceNativeImp::renderToData(original, describe(photo)));
  });
}

/// Copies an original on the worker's thread, since a long video can take minutes.
Promise<void> copyToFileP(const Table& target, const std::string& original);

// One export of several photos. `processP` handles a single photo, `recordOutcome` adds its result
// to the tally, and `outcome` turns the tally into the result of the whole batch. The parameters
// of the coroutines are values and not references, since they have to outlive each `co_await`.
class ExportBatch final : public PhotoBatch {
 public:
  static constexpr const char* kWorker = "LkExportJpegServiceImp";

  ExportBatch(Catalog& catalog, const Table& assetIds, std::string folder, Kind kind,
              std::function<void()> askToResume)
      : PhotoBatch(catalog, assetIds, std::move(askToResume)),
        folder_(std::move(folder)),
        kind_(kind) {
    // On a new machine, the folder for pictures may not exist yet. If it can't be created, each
    // photo reports an error.
    if (!isForLibrary()) (void)LkFileUtils::mkdir(folder_);
  }
  std::string_view className() const noexcept override { return "LkExportHandler"; }

  LkExportJpegService::Export progressAndResult() const {
    return {resultP(), progressB(), fileName_->relayB()};
  }

 protected:
  // Looks at the photo again only after an error. A deletion can show up as some other failure,
  // such as a missing file, and would then be reported under the wrong reason.
  AnyPromise processP(std::string id) override {
    const Outcome exported = co_await settled(findAndExportP(id));
    if (!exported.isError()) co_return exported;
    // Another device may have deleted the photo at any moment. That is the reason to tell.
    const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog(), id);
    co_return Document::isDeleted(photo) ? Outcome::error("deleted") : exported;
  }
  AnyPromise findAndExportP(std::string id) {
    const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog(), id);
    showProgress();
    // Videos are never rendered. `Kind::photo` renders every photo, `saveEditedPhotos` just those
    // with edits, and the remaining cases export the original.
    const bool isRendered =
        photo["video"].isAbsent() &&
        (kind_ == Kind::photo || (kind_ == Kind::saveEditedPhotos && photo["develop"].isTable()));
    // Set before the checks below, so the screen also names a photo whose export then fails.
    fileName_.set(nameOf(photo, isRendered));
    if (!ZuCatOriginals::originalAvailable(photo)) co_return Outcome::error("originalUnavailable");
    // The original may have to be downloaded first, which can fail. `settled` turns this into an
    // outcome, so that a reason can be chosen.
    const Outcome locked = co_await settled(HxZuFileLock::findAndLockP(
        catalog(), [this, id] { return ZuCatOriginals::originalDataPathP(catalog(), id).pathP; }));
    // The cause of the failure isn't passed on. If there is no room for the original, that is
    // taken as the reason, and otherwise the network.
    if (!locked.isData())
      co_return Outcome::error(ZuCatOriginals::hasRoomFor(catalog(), photo) ? "networkError"
                                                                            : "deviceFull");
    const Ref lock(locked[0].as<HxZuFileLock>());
    // The lock has to last until the file is written, not just until this function returns. The
    // callback therefore holds a reference to it and closes it on success and on failure.
    co_return exportP(lock, photo, isRendered)->observeP([lock](const Outcome&) { lock->close(); });
  }
  bool recordOutcome(const std::string& id, const Outcome& outcome) override {
    if (outcome.isData()) {
      completed_.append(id);
      // The second value comes from `saveToLibraryP` and is true if the original had to be
      // downloaded. Exports to a folder aren't counted this way.
      if (isForLibrary()) (outcome[1].isTrue() ? downloaded_ : existedLocally_)++;
    } else {
      const std::string why = outcome.message();
      // Keeps the tally to the fixed reasons: "deleted" is counted as such, and "Error copying
      // original" as "miscError".
      const bool isKnown = contains(kReasons, why);
      failures_[isKnown ? why : "miscError"]++;
    }
    return true;
  }
  // Each reason gets a number, even 0, so a reader needn't check for missing ones. If two of three
  // photos are exported and one was deleted, `completed` is 2, `deleted` is 1 and the other
  // reasons are 0. A batch that ended early gives the same tally, together with the reason.
  Outcome outcome(const char* reason) const override {
    Table tally{{"completed", completed_.length()},
                {"completedAssets", completed_},
                {"downloaded", downloaded_},
                {"existedLocally", existedLocally_}};
    for (const char* why : kReasons) {
      auto found = failures_.find(why);
      tally.set(why, found == failures_.end() ? 0 : found->second);
    }
    return reason ? Outcome("error", Values{tally, reason}) : Outcome::data(tally, true);
  }
  void onClose() override {
    PhotoBatch::onClose();
    fileName_->close();
  }

 private:
  // These words are both the messages of failed photos and the keys of the tally. A new reason
  // that isn't added here would be counted as "miscError".
  static constexpr const char* kReasons[] = {"deleted", "originalUnavailable", "networkError",
                                             "deviceFull", "miscError"};

  bool isForLibrary() const noexcept {
    return kind_ == Kind::saveEditedPhotos || kind_ == Kind::saveOriginals;
  }

  AnyPromise exportP(Ref<HxZuFileLock> lock, Table photo, bool isRendered) {
    const std::string original = co_await lock->lockedFilePathP();
    if (isForLibrary()) co_return saveToLibraryP(original, photo, isRendered);
    const std::string name = nameOf(photo, isRendered);
    // Many disks allow more characters than memory cards do, so the real name is tried first. If
    // saving "a:b.jpg" fails, "a_b.jpg" is tried. A second attempt under an unchanged name would
    // be pointless, so the first error is returned then.
    const std::string allowed = withoutForbiddenCharacters(name);
    const Outcome saved = co_await settled(saveAsP(name, original, photo, isRendered));
    if (!saved.isError() || allowed == name) co_return saved;
    co_return saveAsP(allowed, original, photo, isRendered);
  }
  // The target describes the file by folder and name and asks for a unique name, so an export
  // doesn't replace a file that is already there.
  AnyPromise saveAsP(std::string name, std::string original, Table photo, bool isRendered) {
    const Table target{
        {"folder", folder_}, {"filename", name}, {"collisionBehavior", "GenerateUniqueName"}};
    if (isRendered) co_return LkExportJpegService::renderToFileP(target, original, photo);
    co_return copyToFileP(target, original);
  }
  /// Resolves with true, and with whether the original had to be downloaded.
  AnyPromise saveToLibraryP(std::string original, Table photo, bool isRendered) {
    const auto [url, sha256] =
        co_await LkExportJpegService::saveToCameraRollP(original, photo, isRendered);
    // The photo is now in the phone's library. Automatic import has to skip it there.
    ZuCatImport::recordAutoImportUrl(catalog(), url);
    ZuCatImport::recordAutoImportSha256(catalog(), sha256);
    // `photo` was read before the original was locked, so this tells whether the file was on the
    // device then, even if it has been downloaded since.
    co_return Outcome::data(
        true, !ZuCatOriginals::originalAvailable(photo, ZuCatOriginals::Where::onDevice));
  }

  const std::string folder_;
  const Kind kind_;
  const Variable<std::optional<std::string>> fileName_;
  Table completed_;
  // Stay 0 in exports to a folder.
  size_t downloaded_ = 0, existedLocally_ = 0;
  std::map<std::string, size_t> failures_;
};

using Current = CurrentBatch<ExportBatch>;

// Declared before the batch, which calls it, and defined here because `Current` needs the complete
// class.
Promise<void> copyToFileP(const Table& target, const std::string& original) {
  return Current::worker().requestP(kCopyToFile(target, original));
}

}  // namespace

Promise<void> LkExportJpegService::renderToFileP(const Table& target, const std::string& original,
                                                 const Table& photo, bool withCaptureDate) {
  return Current::worker().requestP(kRenderToFile(target, original, photo, withCaptureDate));
}
Promise<std::string, std::string> LkExportJpegService::saveToCameraRollP(
    const std::string& original, const Table& photo, bool applyEdits) {
  return Current::worker().requestP(kSaveToCameraRoll(original, photo, applyEdits));
}

LkExportJpegService::Export LkExportJpegService::exportMultiplePhotosP(
    Catalog& catalog, const Table& assetIds, const std::string& folder, Kind kind,
    std::function<void()> askToResume) {
  // Gives callers the usual three parts when no batch was started: a finished result, a progress
  // of 0 and no file name.
  auto ended = [](Outcome outcome) {
    return Export{LkPromises::resolvedPromiseP(std::move(outcome)), Variable<double>(0),
                  Variable<std::optional<std::string>>()};
  };
  // Nothing to export is a success. It is answered before `Current::begin`, so it works even while
  // another export is running.
  if (assetIds.empty()) return ended(Outcome::data(true));
  // Gives nothing if a batch is still under way. The new request is then refused and not queued.
  auto started = Current::begin(catalog, assetIds, folder, kind, std::move(askToResume));
  return started ? *started : ended(Outcome::error("another_export_in_progress"));
}

// These three take no argument, since they act on the one current batch.
void LkExportJpegService::cancelMultipleExport() { Current::cancel(); }
void LkExportJpegService::pauseMultipleExport() { Current::pause(); }
void LkExportJpegService::resumeMultipleExport() { Current::resume(); }

// Has to be called before an export can reach its worker. The handlers are set up when the module
// starts.
void LkExportJpegService::addWorkerTo(ModuleRegistry& registry) {
  registry.add(ExportBatch::kWorker, [](Module&) { startWorker(); });
}

}  // namespace talvo
