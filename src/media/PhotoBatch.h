#pragma once

// The base class of batches that process photos one by one, such as an export. Between two photos,
// a batch can be paused, resumed and canceled. On phones it also pauses when the app goes to the
// background, and stays paused until it is resumed. The batch ends when its user signs out, or
// loses access to the catalog. It goes on if only the service has deleted the catalog. Each photo
// that has been processed successfully is deselected.

#include "catalog/ZuCatalogService.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class PhotoBatch : public Closeable {
 public:
  /// `askToResume` is called if the batch is still paused when the app returns to the foreground.
  PhotoBatch(Catalog& catalog, const Table& ids, std::function<void()> askToResume);

  /// Processes the next photo, or ends the batch after the last one. Does nothing while a photo is
  /// being processed, or while the batch is paused.
  void next();
  void cancel();
  void pause() noexcept { isPaused_ = true; }
  void resume();

  const AnyPromise& resultP() const noexcept { return result_; }
  Behavior<double> progressB() const { return progress_->relayB(); }

 protected:
  /// Processes one photo.
  virtual AnyPromise processP(std::string id) = 0;
  /// Records the outcome of one photo. Returns false if it has ended the whole batch.
  virtual bool recordOutcome(const std::string& id, const Outcome& outcome) = 0;
  /// Returns the outcome of the whole batch. `reason` says why it ended early, "NoAccess" or
  /// "Cancelled", and is null if it didn't.
  virtual Outcome outcome(const char* reason) const = 0;
  // On phones, these are called when the app goes to the background, and when it returns.
  virtual void enterBackground() { pause(); }
  virtual void enterForeground();

  Catalog& catalog() const noexcept { return *handle_; }
  size_t position() const noexcept { return position_; }
  void showProgress() const { progress_.set(static_cast<double>(position_)); }
  void end(const Outcome& outcome);
  void onClose() override;

 private:
  bool isShutOut() const;

  const Ref<ZuCatalogService> handle_;
  const Behavior<bool, std::optional<std::string>> access_;
  const Table ids_;
  const std::function<void()> askToResume_;
  Event notices_[2];
  AnyPromise result_;
  Ref<LkPromiseResolver> resolver_;
  const Variable<double> progress_{0};
  size_t position_ = 0;  // number of the current photo, from 1
  bool isBusy_ = false, isPaused_ = false, isCanceled_ = false;
};

/// Makes sure that a thread runs only one batch of the class `Batch` at a time. Also owns the
/// connection to the worker that does the heavy part, for the batch and for single photos.
template <class Batch>
struct CurrentBatch final : ModuleState {
  static HxWorkerThread& worker() { return *Universe::current().state<CurrentBatch>().client; }
  /// Starts a batch and returns its progress and result. Returns std::nullopt while another batch
  /// is running.
  template <class... T>
  static auto begin(T&&... arguments)
      -> std::optional<decltype(std::declval<Batch>().progressAndResult())> {
    if (current()) return std::nullopt;
    Ref<Batch> batch = make<Batch>(std::forward<T>(arguments)...);
    current() = batch;
    batch->addCloseAction([] { current() = nullptr; });
    auto progressAndResult = batch->progressAndResult();
    batch->next();
    return progressAndResult;
  }
  // These do nothing if no batch is running.
  static void cancel() { callCurrent(&PhotoBatch::cancel); }
  static void pause() { callCurrent(&PhotoBatch::pause); }
  static void resume() { callCurrent(&PhotoBatch::resume); }

  void releaseObjects() override {
    if (auto open = std::exchange(batch, nullptr)) open->close();
    client = nullptr;
  }
  Ref<Batch> batch;
  Ref<HxWorkerThread> client = make<HxWorkerThread>(Batch::kWorker);

 private:
  static Ref<Batch>& current() { return Universe::current().state<CurrentBatch>().batch; }
  static void callCurrent(void (PhotoBatch::*method)()) {
    if (Ref<Batch> open = current()) ((*open).*method)();
  }
};

}  // namespace talvo
