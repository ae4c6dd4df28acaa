#pragma once

// How a thread reaches a worker. The process runs one thread for each worker id, whoever asks for it:
// it starts with the first processor of that id, and ends after the last one has closed and all that
// was asked of it is done. Who comes while a worker is ending gets the next one, which starts when the
// old one's thread is gone. So two threads never work on the same files.
//
// A worker's id is the name of its init module (core/ModuleRegistry.h); or that, " :: " and an argument,
// with which the module's function "initMessageProcessor" is called before the first request.

#include "core/HxCloseSupport.h"
#include "core/Mailbox.h"

namespace talvo {

class Worker;

class HxMessagingProcessor final : public Closeable {
 public:
  /// ":self:" is the calling thread itself.
  static Ref<HxMessagingProcessor> createForId(std::string_view id);
  explicit HxMessagingProcessor(std::shared_ptr<Worker> worker);

  /// A request that the worker can't answer any more, or never could because its init module failed, is
  /// answered "orphaned". Raises an Error for a request when this has closed.
  void send(Message message);

  std::string_view className() const noexcept override { return "HxMessagingProcessor"; }

 protected:
  void onClose() override;

 private:
  const std::shared_ptr<Worker> worker_;  // null for the calling thread itself
};

}  // namespace talvo
