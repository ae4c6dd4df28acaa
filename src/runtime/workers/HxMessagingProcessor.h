#pragma once

// A thread's connection to a worker thread. The process runs one thread for each worker id, which
// all clients share. It starts with the first HxMessagingProcessor of this id. It ends when the
// last one has gone and all requests are done. If a client comes while the worker is ending, the
// next worker starts as soon as the old one's thread has gone. So two threads never work on the
// same files.
//
// When the main thread has gone, the process ends (core/Process.h). The workers first finish all
// accepted requests, for which they may need one another. Workers that are still running after that
// only hold themselves or one another. They are ended one by one, and no new worker starts.
//
// A worker's id is the name of its init module (core/ModuleRegistry.h), or that name with an
// argument: "Name :: argument". If the module has a function "initMessageProcessor", it is called
// with this argument before the first request.

#include "core/Mailbox.h"
#include "core/Ref.h"

namespace talvo {

class Worker;

/// Keeps the worker running for as long as this object exists.
class HxMessagingProcessor final : public Object {
 public:
  /// Connects to the worker with this id, and starts it if necessary. ":self:" is the calling
  /// thread itself. Throws if the system can't start another thread.
  static Ref<HxMessagingProcessor> createForId(std::string_view id);
  explicit HxMessagingProcessor(std::shared_ptr<Worker> worker) : worker_(std::move(worker)) {}
  ~HxMessagingProcessor() override;

  /// Sends a message to the worker. A request is answered as orphaned if the worker has ended
  /// before answering it, or if its init module has failed.
  void send(Message message);

  /// From now on the worker accepts no new clients. They get a new worker, which starts when the
  /// current clients have left.
  void retire();
  bool isRetired() const;

  /// Calls `action` when the process is ending and no worker is left. The call may come from any
  /// thread.
  static void whenAllHaveEnded(Process& process, std::function<void()> action);

  std::string_view className() const noexcept override { return "HxMessagingProcessor"; }

 private:
  const std::shared_ptr<Worker> worker_;  // null for the calling thread itself
};

}  // namespace talvo
