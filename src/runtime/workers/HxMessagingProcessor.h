#pragma once

// How a thread reaches a worker. The process runs one thread for each worker id, whoever asks for
// it: it starts with the first processor of that id, and ends after the last one has gone and all
// that was asked of it is done. Who comes while a worker is ending gets the next one, which starts
// when the old one's thread is gone. So two threads never work on the same files.
//
// When the main thread has gone, the process ends (core/Process.h). Workers go on until all that
// was accepted is done, for which they may need one another. Then only those are left that hold
// themselves or one another: they end one after another, whoever holds others first, and none
// starts any more.
//
// A worker's id is the name of its init module (core/ModuleRegistry.h); or that, " :: " and an
// argument, with which the module's function "initMessageProcessor" is called before the first
// request.

#include "core/Mailbox.h"
#include "core/Ref.h"

namespace talvo {

class Worker;

/// Keeps its worker for as long as it exists.
class HxMessagingProcessor final : public Object {
 public:
  /// ":self:" is the calling thread itself. Raises an Error when the system has no room for another
  /// thread.
  static Ref<HxMessagingProcessor> createForId(std::string_view id);
  explicit HxMessagingProcessor(std::shared_ptr<Worker> worker) : worker_(std::move(worker)) {}
  ~HxMessagingProcessor() override;

  /// A request that the worker can't answer any more, or never could because its init module
  /// failed, is answered as orphaned.
  void send(Message message);

  /// The worker takes no more clients: who comes next gets a fresh one once these have left.
  void retire();
  bool isRetired() const;

  /// Calls, from any thread, once the process ends and no worker is left that could need anything.
  static void whenAllHaveEnded(Process& process, std::function<void()> action);

  std::string_view className() const noexcept override { return "HxMessagingProcessor"; }

 private:
  const std::shared_ptr<Worker> worker_;  // null for the calling thread itself
};

}  // namespace talvo
