#pragma once

// One life of a worker thread. Outlives the thread, for whoever still sends to it.

#include "core/Mailbox.h"

namespace talvo {

class Worker {
 public:
  explicit Worker(std::string id) : id(std::move(id)) {}

  void send(Message message);
  /// The thread runs: what waited for it comes first.
  void open(std::shared_ptr<Mailbox> mailbox);
  /// There will be no thread: all that is asked of it is orphaned.
  void giveUp();
  /// Whether something waits that is worth a thread when all clients have left: who ends makes and
  /// drops handles, perhaps one of itself.
  bool hasWork();

  const std::string id;

  // The rest is guarded by the lock of all workers.

  /// Has it look whether it is done.
  void release();

  bool isRetired = false;  // and takes no more clients
  bool isEnding = false;   // its thread is
  unsigned clients = 0;
  unsigned ownClients = 0;  // those among them on its own thread
  unsigned releases = 0;    // that were sent and haven't come yet

 private:
  std::mutex mutex_;
  std::deque<Message> waiting_;
  std::shared_ptr<Mailbox> kept_;
  std::atomic<Mailbox*> mailbox_ = nullptr;
};

}  // namespace talvo
