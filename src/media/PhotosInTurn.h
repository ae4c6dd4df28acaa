#pragma once

// Does something with photos, one after the other. In between it can be paused, resumed and
// canceled; on phones it pauses by itself while the app is in the background. It ends when its user
// signs out, or may no longer use the catalog. The photos with which it has succeeded are no longer
// selected.

#include "catalog/ZuCatalogService.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class PhotosInTurn : public Closeable {
 public:
  /// `askToResume` is called when the app is back in the foreground.
  PhotosInTurn(Catalog& catalog, const Table& ids, std::function<void()> askToResume);

  void next();
  void cancel();
  void pause() noexcept { isPaused_ = true; }
  void resume();

  const AnyPromise& resultP() const noexcept { return result_; }
  Behavior<double> progressB() const { return progress_->relayB(); }

 protected:
  /// What is done with one photo.
  virtual AnyPromise takeP(std::string id) = 0;
  /// What came of it. False ends the run, which has its outcome.
  virtual bool note(const std::string& id, const Outcome& outcome) = 0;
  /// The outcome when all are done, or when it ended before for a reason: "NoAccess", "Cancelled".
  virtual Outcome outcome(const char* reason) const = 0;
  // A phone's user leaves the app, and comes back.
  virtual void leaveScreen() { pause(); }
  virtual void returnToScreen();

  Catalog& catalog() const noexcept { return *handle_; }
  size_t place() const noexcept { return place_; }
  void showProgress() const { progress_.set(static_cast<double>(place_)); }
  void end(const Outcome& outcome);
  void onClose() override;

 private:
  const Ref<ZuCatalogService> handle_;
  const AnyBehavior access_;
  const Table ids_;
  const std::function<void()> askToResume_;
  Event notices_[2];
  AnyPromise result_;
  Ref<LkPromiseResolver> resolver_;
  const Variable<double> progress_{0};
  size_t place_ = 0;  // of the photo in hand, from 1
  bool isBusy_ = false, isPaused_ = false, isCanceled_ = false;
};

/// The one run of a kind that a thread has at a time; and the worker that does its heavy part, also
/// for single photos beside it.
template <class Run>
struct OnlyRun final : ModuleState {
  static HxWorkerThread& worker() { return *Universe::current().state<OnlyRun>().client; }
  /// Begins a run, and returns what it gives its caller; or nothing while there is one.
  template <class... T>
  static auto begin(T&&... arguments) -> std::optional<decltype(std::declval<Run>().given())> {
    if (current()) return std::nullopt;
    Ref<Run> run = make<Run>(std::forward<T>(arguments)...);
    current() = run;
    run->addCloseAction([] { current() = nullptr; });
    auto given = run->given();
    run->next();
    return given;
  }
  // Of the run that there is, if any.
  static void cancel() { tell(&PhotosInTurn::cancel); }
  static void pause() { tell(&PhotosInTurn::pause); }
  static void resume() { tell(&PhotosInTurn::resume); }

  void letGo() override {
    if (auto open = std::exchange(run, nullptr)) open->close();
    client = nullptr;
  }
  Ref<Run> run;
  Ref<HxWorkerThread> client = make<HxWorkerThread>(Run::kWorker);

 private:
  static Ref<Run>& current() { return Universe::current().state<OnlyRun>().run; }
  static void tell(void (PhotosInTurn::*what)()) {
    if (Ref<Run> open = current()) ((*open).*what)();
  }
};

}  // namespace talvo
