#pragma once

// The debugger's part in each thread that it watches (see NyDebugger.h). A thread is halted when an
// Error is thrown, when code asks for it, or when a developer pauses it. It then waits right where
// it is, and answers what the hub asks, until it is told to go on.

#include <atomic>

#include "core/HxDebugTraceback.h"
#include "core/Universe.h"
#include "tools/NyDebugQueue.h"

namespace talvo {

class NyDebugBottleneck;
class NyDebugLoop;

/// A thread as all others know it. It may have ended.
class DebuggedThread {
 public:
  DebuggedThread(unsigned id, Universe& universe);

  const unsigned id;
  const std::string name;
  const std::function<std::string()> readStack;  ///< see Threads::stackReader

  /// The thread runs the errand between two messages; at once while it is halted.
  void send(Errand<NyDebugLoop> errand);
  /// The same; gives the answer, or nothing when it doesn't come within so many seconds.
  template <class F>
  auto ask(double seconds, F work) {
    return startToAsk(std::move(work))->dequeue(seconds);
  }
  /// Gives the queue to which the answer comes.
  template <class F>
  auto startToAsk(F work) {
    using Answer = std::invoke_result_t<F&, NyDebugLoop&>;
    auto answers = std::make_shared<TransitQueue<Answer>>();
    send([answers, work = std::move(work)](NyDebugLoop& loop) { answers->enqueue(work(loop)); });
    return answers;
  }

 private:
  friend class NyDebugLoop;
  TransitQueue<Errand<NyDebugLoop>> errands_;
  const std::shared_ptr<Mailbox> mailbox_;
};

class NyDebugLoop final : public ModuleState {
 public:
  /// The calling thread takes part until it ends.
  void begin(NyDebugBottleneck& hub, unsigned id);

  /// The frames as commands answer them, innermost first, without the debugger's own.
  static Table framesOf(const Traceback& stack);

  /// Waits until the thread may go on. Does nothing while it is halted already.
  void halt(std::string_view reason) noexcept;

  // Errands of the hub.

  void pause() noexcept { willPause_ = !isHalted_; }
  void goOn() noexcept { willPause_ = isHalted_ = false; }
  /// The answer to a command about the halted thread, such as "traceback".
  PlainValues inspect(const std::string& command, const PlainValues& parameters);

 private:
  void runErrands();
  void end();

  std::shared_ptr<DebuggedThread> thread_;  // null for one that the debugger doesn't watch
  NyDebugBottleneck* hub_ = nullptr;
  bool willPause_ = false;
  bool isHalted_ = false;
  std::string reason_;
  Traceback stack_;
};

}  // namespace talvo
