#pragma once

// Deferred work, the latest request first. Whoever wants to put work off takes the current *epoch*
// and starts when it turns true:
//
//   LkLifoLater::epochB(LkLifoLater::Moment::idle)->onDataB([this](bool hasTurn) {
//     if (hasTurn) loadThumbnail();
//   });
//
// Requests that come close together share an epoch. Epochs wait on a stack, and the newest has its
// turn first: what the user looks at now is loaded before what has scrolled away.

#include <vector>

#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

class LkEpochStack final : public Closeable {
 public:
  /// Ends an epoch whenever the promise that `nextMoment` gives has resolved; without one, whenever
  /// `signalEpochBoundary` says so.
  explicit LkEpochStack(Promise<bool> (*nextMoment)() = nullptr) : nextMoment_(nextMoment) {}
  std::string_view className() const noexcept override { return "LkEpochStack"; }

  /// The open epoch: false until its turn, then true, and ended. Nobody can close it for others.
  Behavior<bool> getEpochB();
  /// True while epochs wait.
  Behavior<bool> activeB() { return active_->relayB(); }
  /// From now on requests get a new epoch. With `endOne` the newest epoch that waits has its turn.
  void signalEpochBoundary(bool endOne);

 private:
  /// Those that wait end without turning true.
  void onClose() override;
  void queueProcessing();
  void endNewest();

  Promise<bool> (*const nextMoment_)();
  std::vector<Variable<bool>> epochs_;  // the newest last
  Behavior<bool> open_;
  const Variable<bool> active_{false};
  bool isQueued_ = false;
};

namespace LkLifoLater {

/// When the thread ends the epochs of its standard stacks, one at a time.
enum class Moment : uint8_t {
  later,  ///< at the next batch of deferred work
  idle,   ///< when there is nothing else to do
};
/// The open epoch of a standard stack. All who ask before the thread's next urgent batch share it.
Behavior<bool> epochB(Moment moment = Moment::later);
/// From now on requests to the standard stacks get new epochs.
void finishStandardEpochs();
/// A stack that only `signalEpochBoundary` moves on.
Ref<LkEpochStack> makeEpochStack();

}  // namespace LkLifoLater

}  // namespace talvo
