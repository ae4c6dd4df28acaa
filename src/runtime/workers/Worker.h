#pragma once

// A worker thread from its start to its end. This object outlives the thread, so that clients can
// still send messages to it.

#include "core/Mailbox.h"
#include "core/Mutex.h"

namespace talvo {

/// The name by which the compiler knows the mutex for all workers of a process. The mutex itself is
/// in HxMessagingProcessor.cpp.
inline constexpr struct __attribute__((capability("mutex"))) {
} kAllWorkers;

class Worker {
 public:
  explicit Worker(std::string id) : id(std::move(id)) {}

  void send(Message message);
  /// Called when the thread has started. Delivers the messages that have been waiting for it.
  void open(std::shared_ptr<Mailbox> mailbox);
  /// Called if no thread will be started. All requests are answered as orphaned.
  void orphanRequests();
  /// Returns whether a waiting request needs a thread, even if all clients have left. Canceled
  /// "_notifyWhenReady" requests don't count: every new handle sends one, and ending threads create
  /// and drop handles.
  bool hasWork();

  const std::string id;

  /// Makes the worker check whether it is done, and end if it is.
  void release() REQUIRES(kAllWorkers);

  bool isRetired GUARDED_BY(kAllWorkers) = false;  // accepts no more clients
  bool isEnding GUARDED_BY(kAllWorkers) = false;   // its thread is ending
  unsigned clients GUARDED_BY(kAllWorkers) = 0;
  unsigned ownClients GUARDED_BY(kAllWorkers) = 0;  // those of them that are on its own thread
  unsigned releases GUARDED_BY(kAllWorkers) = 0;    // `release` messages that haven't arrived yet

 private:
  Mutex mutex_;
  std::deque<Message> waiting_ GUARDED_BY(mutex_);
  std::shared_ptr<Mailbox> kept_ GUARDED_BY(mutex_);
  std::atomic<Mailbox*> mailbox_ = nullptr;
};

}  // namespace talvo
