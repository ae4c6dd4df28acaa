#pragma once

// How threads reach one another: every universe has a mailbox, which outlives it.

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "core/PlainValues.h"

namespace talvo {

class Mailbox;

/// A request, which both sides share until its last answer has come. Every answer carries it home.
struct Request {
  explicit Request(std::shared_ptr<Mailbox> client) : client(std::move(client)) {}
  /// Where its answers go.
  const std::shared_ptr<Mailbox> client;
  /// Set by the client, at any time.
  std::atomic<bool> isCanceled = false;
};

/// Fills one line of the processor's cache, since what a thread writes and another reads travels
/// line by line.
struct alignas(64) Message {
  enum class Kind : uint8_t {
    notification,
    request,
    cancel,  ///< of a request that was sent before
    response,
    release,  ///< the last client of a worker has left
  };
  /// A response's: more may follow; it was the last; nobody could answer.
  enum class Status : uint8_t { update, done, orphaned };

  Message() = default;
  explicit Message(Kind kind, PlainValues values = {}) : values(std::move(values)), kind(kind) {}

  /// That of a notification or of a request's message; a response's selector.
  std::string_view name() const noexcept { return values.name(); }

  [[no_unique_address]] PlainValues values;
  Kind kind = Kind::notification;
  Status status = Status::update;
  /// Keeps the values out of every log, at any level.
  bool secret = false;
  /// Of all but notifications and releases.
  std::shared_ptr<Request> request;
};
static_assert(sizeof(Message) == 64);

class Mailbox {
 public:
  /// `wake` is called, from any thread, when a message comes while no other waits. It must not
  /// touch the mailbox.
  explicit Mailbox(std::function<void()> wake) : wake_(std::move(wake)) {}

  /// Urgent messages come before all others. False when the mailbox has closed: a request is then
  /// answered as orphaned, and anything else is dropped.
  bool post(Message&& message, bool urgent = false);

  // For the thread that owns the mailbox.

  bool empty() const;
  /// Hands over what waits now, one message after another: the urgent ones, then at most `most`
  /// others.
  void deliver(size_t most, const std::function<void(Message&)>& handle);
  /// Refuses further messages, and answers the requests that nobody will read as orphaned.
  void close();

 private:
  static void orphan(Message& message);
  std::unique_lock<std::mutex> lock();

  std::mutex mutex_;
  std::vector<Message> urgent_;
  // Ordinary messages: blocks that are full, and the one that is being filled.
  std::deque<std::vector<Message>> full_;
  std::vector<Message> ordinary_;
  std::vector<Message> spare_;  // empty, kept for its room
  std::function<void()> wake_;
  bool closed_ = false;
  std::atomic<bool> hasPosts_ = false;  // changes under the lock, but the owner looks without it

  // The block that the owner delivers: it needs no lock for each message.
  std::vector<Message> taken_;
  size_t delivered_ = 0;
};

}  // namespace talvo
