#include "import/ImportQueue.h"

#include <cmath>

#include "core/HxIdle.h"
#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "images/LkImportUtils.h"
#include "import/CameraShots.h"
#include "import/HxImport.h"
#include "import/ImportMessages.h"
#include "import/ImportReader.h"
#include "import/ImportSteps.h"
#include "media/LkAssetsLibraryImportService.h"
#include "util/LkFileUtils.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

Log& log() { return LkLogging::log("LkImportJpegService"); }

/// Returns the priority of a file. Files of later days have a higher one, and within a day those
/// that were created earlier. Returns 0 for a file without a date.
double priorityOf(const std::string& path) {
  constexpr double kDay = 86400;
  constexpr double kEarliest = 7300;  // days before 2001
  try {
    auto attributes = LkFileUtils::fileAttributesAtPath(path);
    if (!attributes || !attributes->fileCreationDate) return 0;
    const double time = *attributes->fileCreationDate;
    const double day = std::floor(time / kDay);
    return std::floor(std::max(0.0, day + kEarliest) * kDay + kDay - (time - day * kDay));
  } catch (const Error&) {
    return 0;
  }
}

/// Adds to the number of skipped files that the user will hear of.
void addSkipped(const std::string& userId, double count) {
  const std::string key = ImportMessages::skippedFilesKey(userId);
  const Value before = LkPrefs::take(key);
  LkPrefs::set(key, count + (before.isNumber() ? before.number() : 0));
}

/// Stores how many items of a request that has ended were skipped, so that the user hears of it.
void rememberSkipped(const LkImportHandler& handler) {
  const size_t skipped = handler.run()->updateStatsAfterCancelation();
  // The app imports all others by itself when their user signs in again.
  if (skipped == 0 || handler.kind() != LkImportHandler::Kind::selected) return;
  addSkipped(handler.catalog().zuUserId(), static_cast<double>(skipped));
}

/// The preference with the number of files that a user's imports still have to process.
std::string pendingFilesKey(const std::string& userId) { return "PendingFilesOf" + userId; }

}  // namespace

void ImportQueue::releaseObjects() {
  currentUserId_ = nullptr;
  waiting_.clear();
  pendingReports_.clear();
  for (const Handler& handler : std::exchange(handlers_, {})) {
    handler->close();
    handler->catalog().close();
  }
  endedHandlers_.clear();
  autoImport_ = nullptr;
  listeners_.clear();
  shownProgress_.reset();
  stats_ = {};
}

// Requests.

ImportQueue::Handler ImportQueue::begin(const std::string& catalogId, const std::string& userId,
                                        Kind kind) {
  auto handler = make<LkImportHandler>(catalogId, userId, kind, stats_.addImportStatEntry());
  rememberUnfinished(userId);
  handlers_.push_back(handler);
  // Although another import has just been canceled, the user has to hear what this one skips.
  if (kind == Kind::selected) isCanceling_ = false;
  handler->addCloseAction([this, identity = handler.get()] {
    const auto ended = std::ranges::find(handlers_, identity, &Handler::get);
    if (ended == handlers_.end()) return;  // the worker ends
    endedHandlers_.push_back(std::move(*ended));
    handlers_.erase(ended);
    // All remaining items may belong to this request. The queue has to skip them now.
    pumpLater();
  });
  if (!handler->isAutomatic()) {
    post("importStarted");
    shownProgress_->set(progress());
  }
  return handler;
}

void ImportQueue::enqueue(const Handler& handler, ImportItem item) {
  if (handler->hasBeenOrWillBeClosed()) return post("canceled", {}, results());
  constexpr double kBytesFirst = 20000000000;
  const double priority = !item.keptPath.empty()   ? kBytesFirst
                          : !item.filePath.empty() ? priorityOf(item.filePath)
                                                   : 0;
  waiting_.emplace(std::pair(-priority, ++sequence_), Entry{handler, std::move(item)});
  handler->addOne();
  metrics_.adjustQueueEntryCounts(0, 1);
  postProgress("totalQueueEntries");
  pumpLater();
}

bool ImportQueue::queueFilePath(const Handler& handler, const std::string& path, ImportItem item) {
  const bool isValid = LkImportUtils::isValidFilePath(path);
  if (isValid) {
    item.filePath = path;
    enqueue(handler, std::move(item));
  } else {
    reportAtEnd(handler, Result::invalid, path, "invalid file path/extension");
  }
  return isValid;
}

void ImportQueue::reportAtEnd(const Handler& handler, Result result, const std::string& path,
                              const std::string& message) {
  metrics_.adjustQueueEntryCounts(0, 1);
  pendingReports_.push_back({result, path, message, handler->run()});
  pumpLater();
}

void ImportQueue::cancel(const MaybeText& catalogId, Which which) {
  bool hasCanceled = false;
  for (const Handler& handler : std::vector(handlers_)) {
    if (which == Which::automatic && !handler->isAutomatic()) continue;
    if (catalogId && handler->catalog().getCatalogId() != *catalogId) continue;
    if (which != Which::all && handler->isForShots()) continue;
    // The imports of one catalog are canceled when it closes. Its user didn't ask for that, and
    // still has to hear how many files were skipped (`rememberSkipped`).
    if (!catalogId) handler->run()->updateStatsAfterCancelation();
    handler->close();
    hasCanceled = true;
  }
  isCanceling_ = isCanceling_ || hasCanceled;
}

void ImportQueue::setPaused(bool isPaused) {
  log().info(isPaused ? "pauseImport was called." : "resumeImport was called.");
  isPaused_ = isPaused;
  pumpLater();
}

void ImportQueue::storePending() {
  std::map<std::string, size_t> pending;
  for (const std::string& userId : usersSeen_) pending[userId] = 0;
  for (const auto* handlers : {&endedHandlers_, &handlers_})
    for (const Handler& handler : *handlers)
      if (handler->kind() == Kind::selected)
        pending[handler->catalog().zuUserId()] += handler->run()->pending();
  for (const auto& [userId, count] : pending)
    LkPrefs::set(pendingFilesKey(userId), count > 0 ? Value(count) : Value());
  storesPendingFrom_ = HxTimer::now() + 1;
}

void ImportQueue::rememberUnfinished(const std::string& userId) {
  if (!usersSeen_.insert(userId).second) return;
  const Value pending = LkPrefs::take(pendingFilesKey(userId));
  if (pending.isNumber()) addSkipped(userId, pending.number());
}

// Importing one item at a time.

void ImportQueue::Entry::read() {
  if (reading) return;
  try {
    if (!item.keptPath.empty()) item = CameraShots::read(item.keptPath);
    reading = ImportReader::readP(item)->runUntilDoneP();
  } catch (...) {  // also if there isn't enough memory, or no further thread
    reading = Outcome::error(currentErrorMessage(), HxImport::kUnreadable);
  }
}

void ImportQueue::pumpLater() {
  if (std::exchange(willPump_, true)) return;
  HxIdle::doLater([this] {
    willPump_ = false;
    pump();
  });
}

void ImportQueue::pump() {
  if (!handlers_.empty() && HxTimer::now() >= storesPendingFrom_) storePending();
  if (isImporting_ || isPaused_) return;
  while (!waiting_.empty()) {
    Entry next = std::move(waiting_.extract(waiting_.begin()).mapped());
    if (!next.handler->hasBeenOrWillBeClosed()) return import(next);
    metrics_.adjustQueueEntryCounts(1, 0);
  }
  sequence_ = 0;
  // An open request may still be looking for items to import.
  if (handlers_.empty()) complete();
}

void ImportQueue::import(Entry entry) {
  isImporting_ = true;
  entry.handler->beginOne();
  entry.read();
  // Meanwhile, the next item is read. (But no video of the photo library: the library makes a copy
  // of it, which would remain if the import were canceled.)
  if (!waiting_.empty())
    if (Entry& next = waiting_.begin()->second;
        !LkAssetsLibraryImportService::isVideo(next.item.assetUrl))
      next.read();
  ImportSteps::importItemP(entry.handler->catalog(), entry.item, entry.reading,
                           entry.handler->run())
      ->observeP([=, this](const Outcome& outcome) {
        const double start = HxTimer::now();
        report(entry, outcome);
        entry.handler->run()->endStep("reportStatus", start);
        entry.handler->finishedOneImport();
        isImporting_ = false;
        pumpLater();
      })
      ->runUntilDone();
}

bool ImportQueue::isWorthRepeating(const Entry& entry) {
  if (entry.handler->kind() != Kind::selected) return false;  // the app repeats it by itself
  const Outcome& read = entry.reading->outcome();
  return !read.isError() || read[1] == HxImport::kUnreadable;
}

void ImportQueue::report(const Entry& entry, const Outcome& outcome) {
  const std::string& path = entry.item.source();
  auto& run = *entry.handler->run();
  metrics_.adjustQueueEntryCounts(1, 0);
  if (outcome.isData() || outcome.status() == "recovered") {
    run.count("success");
    if (outcome.isData()) post("imported", path, Table{{"success", ++success_}});
  } else if (outcome.message() == "duplicateAddedToAlbum") {
    run.count("duplicate");
    success_++;
  } else if (outcome.message() == "duplicate") {
    run.count("duplicate");
    if (!entry.handler->isAutomatic()) post("duplicate", path, Table{{"duplicate", ++duplicate_}});
  } else if (entry.handler->catalog().hasBeenOrWillBeClosed()) {
    // The user has signed out. `complete` counts the item among those that were skipped.
  } else {
    const bool isFull = outcome.message() == "LowDiskSpace";
    if (!isFull && isWorthRepeating(entry)) {
      log().error("%s wasn't imported: %s", path, outcome.message());
      repeatable_++;  // `complete` counts the item among those that were skipped
    } else {
      run.count("error", {{"file", path}, {"message", outcome[0]}});
    }
    // The app tries these again by itself, and the user needs to hear of them only once. The error
    // of a kept shot was already reported when the shot arrived.
    const Kind kind = entry.handler->kind();
    if (isFull || (kind != Kind::keptShots &&
                   (kind != Kind::automatic || reportedAssets_.insert(path).second))) {
      error_++;
      post(isFull ? "failedLowDiskSpace" : "failed", path);
    }
    if (isFull) {
      cancel({}, Which::all);
      isCanceling_ = true;
    }
  }
  postProgress("processedQueueEntries");
}

void ImportQueue::complete() {
  for (const auto& [result, path, message, run] : std::exchange(pendingReports_, {})) {
    const bool isDuplicate = result == Result::duplicate || result == Result::addedToAlbum;
    if (isDuplicate) {
      (result == Result::duplicate ? duplicate_ : success_)++;
      run->count("duplicate");
    } else {
      error_++;
      if (result == Result::unreadable) {
        log().error("%s wasn't imported: %s", path, message);
        repeatable_++;
      } else {
        run->count("error", {{"file", path}, {"message", message}});
      }
    }
    post(isDuplicate ? "duplicate" : "failed", path);
  }
  for (const Handler& handler : std::exchange(endedHandlers_, {})) rememberSkipped(*handler);
  storePending();
  storesPendingFrom_ = 0;  // the next import stores its number at once
  const Table counts = results();
  success_ = error_ = repeatable_ = duplicate_ = 0;
  metrics_.resetQueueEntryCounts();
  shownProgress_->set({});
  if (std::exchange(autoImport_, nullptr))
    log().info("set autoImportIsRunning = false upon completion");
  post(std::exchange(isCanceling_, false) ? "canceled" : "complete", {}, counts);
}

// Progress and statistics.

Table ImportQueue::progress() const {
  return {{"processedQueueEntries", metrics_.getNumProcessedQueueEntries()},
          {"totalQueueEntries", metrics_.getNumTotalQueueEntries()}};
}

Table ImportQueue::results() const {
  return {{"success", success_},
          {"error", error_},
          {"repeatable", repeatable_},
          {"duplicate", duplicate_},
          {"total", metrics_.getNumTotalQueueEntries()}};
}

void ImportQueue::post(const char* status, const std::string& path, const Value& record) {
  std::erase_if(listeners_, [](const SourceEvent& listener) { return listener->isDone(); });
  for (const SourceEvent& listener : std::vector(listeners_))
    listener->post({status, path.empty() ? Value() : Value(path), record});
}

void ImportQueue::postProgress(const char* status) {
  post(status, {}, progress());
  shownProgress_->set(progress());
}

Event ImportQueue::listen() {
  listeners_.push_back(LkReactive::sourceE());
  return listeners_.back();
}

}  // namespace talvo
