#pragma once

// Deferred work, in which the latest request goes first. Requests that are made at nearly the same
// time wait for their turn together. Such a group is called an *epoch* here. It is a behaviour:
// false until its turn comes, and then true. To defer work, take the current epoch:
//
//   turn_ = LkLifoLater::epochB(LkLifoLater::Moment::idle)->onDataB([this](bool hasTurn) {
//     if (hasTurn) loadThumbnail();
//   });
//   addCloseTarget(turn_.get());  // no callback after this object has closed
//
// Epochs wait on a stack, and the newest one has its turn first. So what the user looks at now is
// loaded before what has been scrolled away. (In catalog/ZuEpoch.h, an epoch is something else: a
// number that tells how recently a cached file was used.)

#include <vector>

#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

class LkEpochStack final : public Closeable {
 public:
  /// While epochs are waiting, `nextMoment` is called again and again. Each time its promise has
  /// resolved, the newest epoch has its turn. Without `nextMoment`, an epoch only has its turn when
  /// `signalEpochBoundary` is called with `endOne`.
  explicit LkEpochStack(Promise<bool> (*nextMoment)() = nullptr) : nextMoment_(nextMoment) {}
  std::string_view className() const noexcept override { return "LkEpochStack"; }

  /// Returns the current epoch. It is false until its turn comes. Then it becomes true, and ends.
  /// If one user closes it, the others aren't affected.
  Behavior<bool> getEpochB();
  /// True while epochs are waiting.
  Behavior<bool> activeB() { return active_->relayB(); }
  /// Later requests get a new epoch. With `endOne`, the newest waiting epoch has its turn now.
  void signalEpochBoundary(bool endOne);

 private:
  /// Ends all waiting epochs, which never become true.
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

/// When the epochs of a standard stack have their turn, one at a time.
enum class Moment : uint8_t {
  later,  ///< at the next batch of deferred work
  idle,   ///< when there is nothing else to do
};
/// Returns the current epoch of a standard stack. All requests share it until the thread runs its
/// next urgent batch (HxIdle::doASAP).
Behavior<bool> epochB(Moment moment = Moment::later);
/// Later requests to the standard stacks get new epochs.
void finishStandardEpochs();
/// Creates a stack whose epochs only have their turn when `signalEpochBoundary` is called with
/// `endOne`.
Ref<LkEpochStack> makeEpochStack();

}  // namespace LkLifoLater

}  // namespace talvo
