#include "runtime/workers/Worker.h"

#include <algorithm>

namespace talvo {

void Worker::send(Message message) {
  Mailbox* mailbox = mailbox_.load(std::memory_order_acquire);
  if (!mailbox) {
    Lock lock(mutex_);
    mailbox = mailbox_.load(std::memory_order_relaxed);
    if (!mailbox) {
      waiting_.push_back(std::move(message));
      return;
    }
  }
  mailbox->post(std::move(message));
}

void Worker::open(std::shared_ptr<Mailbox> mailbox) {
  Lock lock(mutex_);
  for (Message& message : waiting_) mailbox->post(std::move(message));
  waiting_.clear();
  kept_ = std::move(mailbox);
  mailbox_.store(kept_.get(), std::memory_order_release);
}

void Worker::orphanRequests() {
  auto closed = std::make_shared<Mailbox>([] {});
  closed->close();
  open(std::move(closed));
}

bool Worker::hasWork() {
  Lock lock(mutex_);
  return std::ranges::any_of(waiting_, [](const Message& message) {
    return message.kind == Message::Kind::request &&
           !(message.name() == "_notifyWhenReady" && message.request->isCanceled);
  });
}

void Worker::release() {
  ++releases;
  send(Message(Message::Kind::release));
}

}  // namespace talvo
