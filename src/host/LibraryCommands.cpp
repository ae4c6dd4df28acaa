/*
 * Implements the script commands for importing and mailing photos, and prints what happens in the
 * background. An import command checks its arguments, then creates an Import, which sends the
 * paths to the import worker and counts the statuses that come back until the worker reports the
 * end. PrintedErrors follows the two error queues and the sign-in for as long as it is open.
 * Commands that take time return a promise as their value.
 */
#include "host/LibraryCommands.h"

#include <cstdlib>
#include <filesystem>

#include "accounts/ZuAccountService.h"
#include "bridge/PendingErrors.h"
#include "catalog/ZuCatalogList.h"
#include "core/Format.h"
#include "core/HxTimer.h"
#include "import/ImportMessages.h"
#include "media/LkAssetsLibraryImportService.h"
#include "media/LkShareJpegService.h"
#include "models/TalZuAccountService.h"
#include "models/TalZuImportService.h"
#include "platform/HxPlatformInfo.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "tools/prompt/ScreenText.h"

namespace talvo {

namespace {

using MaybeText = std::optional<std::string>;

/// Runs one import, and counts the files that were imported, known already, or failed. Closing this
/// object cancels the import.
class Import final : public Closeable {
 public:
  // Listens to the worker's statuses from the start, before `runP` requests anything, so that
  // `handleStatus` sees those of the first files, too.
  Import(LibraryCommands::Print print, std::string libraryId)
      : print_(std::move(print)), libraryId_(std::move(libraryId)) {
    mustClose();
    status_ = worker_.requestE(ImportMessages::getStatusCallback());
    status_->onDataE([this](std::string_view status, const Value& path, const Value& record) {
      handleStatus(status, path, record);
    });
  }
  std::string_view className() const noexcept override { return "Import"; }

  // Resolves with the counts: two new files and one known already give imported 2, duplicates 1,
  // failed 0. `settled` turns a failure into an Outcome instead of raising it, so `close` is
  // reached in either case. A full disk becomes an error even if the worker ended normally.
  Promise<Table> runP(std::string userId, Table paths) {
    skippedFiles_ = TalZuImportService::reportSkippedFilesB(userId);
    const Outcome outcome = co_await settled(importP(userId, paths));
    close();
    if (!outcome.isData()) co_return outcome;
    if (isDiskFull_) co_return Outcome::error("The disk is nearly full, so the import has ended");
    co_return Table{{"imported", imported_}, {"duplicates", duplicates_}, {"failed", failed_}};
  }

 protected:
  // `runP` closes the object at the end of an import, but it can also be closed earlier. `isOver_`
  // tells the two apart: unless the worker has reported its end, its requests are canceled. So
  // `isOver_` has to be read before it is closed. `skippedFiles_` is null if `runP` was never
  // called.
  void onClose() override {
    status_->close();
    if (skippedFiles_) skippedFiles_->close();
    // The user has stopped the import, and needn't hear which files were skipped.
    if (!isOver_->valueNow().isTrue())
      worker_.requestP(ImportMessages::cancelAllImportRequests({}))->runUntilDone();
    isOver_->close();
  }

 private:
  Promise<void> importP(std::string userId, Table paths) {
    const Ref<ZuUser> user = ZuUser::make(userId);
    const auto access = ZuCatalogList::canAccessP(*user, libraryId_);
    co_await inTimeP(access);
    // Only a clear no stops the import. If there is no answer in time, it counts as yes, and a
    // failed request doesn't stop the import either. A no with "forceUpdate" as its second value
    // is also passed over.
    const Outcome answer = access->isResolved() ? access->outcome() : Outcome::data(true);
    if (answer.isData() && answer[0] == false && answer[1] != "forceUpdate")
      co_await Outcome::error(
          "There is no such library, or it isn't shared with you any more; "
          "open \"TalZuAccountService.libraryListModel\" lists yours");
    // Wait until the worker sends its status, so that none is missed.
    co_await worker_.threadIsReadyP();
    // The answer to this request isn't the end of the import. That comes as a status, for which
    // the next step waits.
    co_await worker_.requestP(ImportMessages::importFilesAndFolders(libraryId_, userId, paths, {}));
    // Files that the import couldn't even try are reported at its end.
    co_await LkReactivePromiseBridge::behaviorToPromise(
        isOver_, [](Value isOver) { return isOver.isTrue(); });
  }

  /// Waits for an answer of the service, but not for long: photos can be imported without it.
  static Promise<void> inTimeP(AnyPromise answer) {
    constexpr double kPatience = 3;
    // The callbacks hold copies of this variable that share one value, so the answer or the timer
    // ends the wait, whichever comes first. The later one sets true again, which changes nothing.
    // The caller has to check whether the answer has arrived.
    const Variable<bool> isOver(false);
    answer->observeP([isOver](const Outcome&) { isOver.set(true); })->runUntilDone();
    HxTimer::afterDelayDo(kPatience, [isOver] { isOver.set(true); });
    co_await LkReactivePromiseBridge::behaviorToPromise(
        isOver, [](Value isOver) { return isOver.isTrue(); });
  }

  // Counts a status by adding its comparison, which is 0 or 1. "failedLowDiskSpace" counts as
  // failed, too, but only a plain "failed" prints the path; the full disk is reported once, by
  // `runP`. `record` is read only for "processedQueueEntries", where 3 and 10 print "3 of 10".
  void handleStatus(std::string_view status, const Value& path, const Value& record) {
    imported_ += status == "imported";
    duplicates_ += status == "duplicate";
    failed_ += status.starts_with("failed");
    if (status == "failed") print_(ScreenText::linesOf(path.toText() + " can't be imported"), "");
    isDiskFull_ = isDiskFull_ || status == "failedLowDiskSpace";
    if (status == "complete" || status == "canceled") isOver_.set(true);
    if (status != "processedQueueEntries") return;
    print_({formatText("%s of %s", record.table()["processedQueueEntries"],
                       record.table()["totalQueueEntries"])},
           "import");
  }

  const LibraryCommands::Print print_;
  const std::string libraryId_;
  HxWorkerThread& worker_ = TalZuImportService::importWorker();
  Event status_;
  Behavior<Value> skippedFiles_;  // tells the user how many files weren't imported
  // Becomes true when the worker reports "complete" or "canceled". `importP` waits for it, and
  // `onClose` cancels the import if it is still false.
  const Variable<bool> isOver_{false};
  size_t imported_ = 0, duplicates_ = 0, failed_ = 0;
  bool isDiskFull_ = false;
};

/// Prints the errors of both queues, and that the user has to sign in again.
class PrintedErrors final : public Closeable {
 public:
  explicit PrintedErrors(LibraryCommands::Print print) : print_(std::move(print)) {
    mustClose();
    follow<TalErrors>();
    follow<TalvoErrors>();
    const Behavior<bool> isSignInValid = ZuAccountService::ofCurrentUserB(
        true, [](ZuUser& user) { return user.hasValidConnectionToZuB(); });
    isSignInValid->onDataB([this](bool isValid) {
      if (!isValid) print_({"Your sign-in has ended: sign out, and then in again to sync"}, "");
    });
    addCloseAction([isSignInValid] { isSignInValid->close(); });
  }
  std::string_view className() const noexcept override { return "PrintedErrors"; }

 private:
  // Prints each entry of a queue once. The model's value holds the whole queue, so `last` keeps
  // the id of the latest entry printed: after 4, a queue of 3, 4 and 5 prints only 5. This relies
  // on ids that start above 0 and ascend within the queue.
  template <class Errors>
  void follow() {
    const Ref<HxModel> queue = Errors::pendingErrorsModel();
    auto last = std::make_shared<int64_t>(0);
    queue->valueB->onDataB([this, last](const Table& shown) {
      for (const Value& entry : shown["errorQueue"].tableOrEmpty().items()) {
        const auto id = static_cast<int64_t>(entry.table()["id"].number());
        if (id <= *last) continue;
        *last = id;
        print_(ScreenText::linesOf(PendingErrors::textOf(entry.table())), "");
      }
    });
    // `last` is shared with the callback above, so this passes on the id that was reached by the
    // time of closing.
    addCloseAction([queue, last] {
      queue->close();
      Errors::printAfter(*last);
    });
  }

  const LibraryCommands::Print print_;
};

std::string neededUser() {
  if (auto userId = ZuAccountService::getCurrentUserId()) return *userId;
  throw Error("Nobody is signed in; call signIn() or signUp() first");
}

/// Returns the given library, or the user's default library. Raises an Error if there is neither.
std::string neededLibrary(const MaybeText& libraryId) {
  if (libraryId) return *libraryId;
  if (auto usual = TalZuAccountService::defaultCatalog()) return *usual;
  throw Error("Name a library; open \"TalZuAccountService.libraryListModel\" lists them");
}

/// Returns `what` if it is a list, otherwise a list with only `what` in it.
Table listOf(const Value& what) { return what.isTable() ? what.table() : Table::list({what}); }

// Checks everything before the import is created, so one wrong path in a list means that none of
// its files is imported.
Value importPaths(const LibraryCommands::Print& print, const Value& what,
                  const MaybeText& libraryId) {
  if (what.isAbsent()) throw Error("import takes a photo, a folder, or a list of them");
  const std::string userId = neededUser(), library = neededLibrary(libraryId);
  const Table given = listOf(what);
  Table paths;
  for (const Value& each : given.items()) {
    // With HOME set to /home/u, "~/a.jpg" becomes "/home/u/a.jpg". Only the ~ is replaced, and a
    // path such as "~other/a.jpg" stays as it is.
    std::string path = each.toText();
    // Replace a leading ~ by the user's folder, as a shell does.
    if (const char* home = std::getenv("HOME"); home && path.starts_with("~/"))
      path.replace(0, 1, home);
    if (!std::filesystem::exists(path)) throw Error("There is no file or folder '" + path + "'");
    // Makes the path absolute and resolves symbolic links. This fails for a path that doesn't
    // exist, hence the check before it.
    paths.append(std::filesystem::canonical(path).string());
  }
  return make<Import>(print, library)->runP(userId, paths);
}

// Resolves with the length of the list that is the result's first value, or fails with the text of
// the second.
Value mailPhotos(const Value& ids, const MaybeText& libraryId) {
  const auto user = ZuUser::make(neededUser());
  auto library = make<ZuCatalogService>(neededLibrary(libraryId), user);
  auto sharing = LkShareJpegService::shareMultiplePhotosP(*library, "email", listOf(ids));
  // Closed before the check below, so that it doesn't stay open if nothing is shared.
  library->close();
  if (!sharing) throw Error("There are no photos to mail, or others are being mailed");
  sharing->progressB->close();
  return sharing->resultP->mapP([](const Outcome& outcome) {
    const Value sent = outcome[0].table().length();
    return outcome.isData() ? Outcome::data(sent) : Outcome::error(outcome[1].toText());
  });
}

// `isPhone` is set by Host if it was given a folder as the photo library.
Value phonePhotos() {
  if (!HxPlatformInfo::current().isPhone)
    throw Error("This device isn't a phone; to try one, start talvo --phone FOLDER");
  return Value(LkAssetsLibraryImportService::getAssetsListP());
}

}  // namespace

// The lambdas copy `print` and `scriptFolder`, so the commands can outlive both arguments.
std::vector<Described<Value>> LibraryCommands::commands(const Print& print,
                                                        const std::string& scriptFolder) {
  return {{"import(files, libraryId)", "imports photos, or folders of photos",
           [=](Value files, MaybeText libraryId) { return importPaths(print, files, libraryId); }},
          {"mail(assetIds, libraryId)", "opens a new mail for each photo, and returns their number",
           [](Value ids, MaybeText libraryId) { return mailPhotos(ids, libraryId); }},
          {"phonePhotos", "lists the phone's photos; a library's importModel takes their urls",
           [] { return phonePhotos(); }},
          {"here", "returns the script's folder", [=] { return Value(scriptFolder); }}};
}

// Answers the epoch model's triggers with the events they wait for; one value can set off both.
// The callback holds the handle only weakly, since a strong reference would let the handle keep
// itself alive. So the caller has to keep the returned handle for as long as pictures should load.
Ref<HxModelHandle> LibraryCommands::enablePictureLoading(HxModels& models) {
  Ref<HxModelHandle> epochs = models.openModel("TalEpochModel.makeEpochModel");
  epochs->valueB()->onDataB([epochs = Weak(epochs.get())](const Value& waiting) {
    Ref<HxModelHandle> open = epochs.lock();
    if (!open || !waiting.isTable()) return;
    if (waiting.table()["primaryTrigger"].isTrue()) open->postEvent("signal");
    if (waiting.table()["scrollingStoppedTrigger"].isTrue()) open->postEvent("scrollingStopped");
  });
  return epochs;
}

// Errors are printed until the returned object is closed.
Ref<Closeable> LibraryCommands::printErrors(const Print& print) {
  return make<PrintedErrors>(print);
}

}  // namespace talvo
