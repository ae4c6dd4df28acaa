#pragma once

// A worker thread from its start to its end. This object outlives the thread, so that clients can
// still send messages to it.

#include "core/Mailbox.h"

namespace talvo {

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

  // The rest is only used while the lock in HxMessagingProcessor.cpp is held.

  /// Makes the worker check whether it is done, and end if it is.
  void release();

  bool isRetired = false;  // accepts no more clients
  bool isEnding = false;   // its thread is ending
  unsigned clients = 0;
  unsigned ownClients = 0;  // those of them that are on its own thread
  unsigned releases = 0;    // `release` messages that haven't arrived yet

 private:
  std::mutex mutex_;
  std::deque<Message> waiting_;
  std::shared_ptr<Mailbox> kept_;
  std::atomic<Mailbox*> mailbox_ = nullptr;
};

}  // namespace talvo
