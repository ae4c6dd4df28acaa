#pragma once

// Messages between threads. Every universe has a mailbox, to which any thread can post. The mailbox
// may outlive its universe.

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <vector>

#include "core/Mutex.h"
#include "core/PlainValues.h"

namespace talvo {

class Mailbox;

/// A request that one thread sends to another. Both sides share it until the last response has
/// arrived, and every response refers to it.
struct Request {
  explicit Request(std::shared_ptr<Mailbox> client) : client(std::move(client)) {}
  /// The mailbox that receives the responses.
  const std::shared_ptr<Mailbox> client;
  /// Set by the client when it no longer needs the result. Can be set at any time.
  std::atomic<bool> isCanceled = false;
};

/// A message from one thread to another. It fills exactly one cache line of the processor, since
/// data moves between cores in cache lines.
struct alignas(64) Message {
  enum class Kind : uint8_t {
    notification,
    request,
    cancel,  ///< cancels a request that was sent before
    response,
    release,  ///< the worker's last client has left
  };
  /// The status of a response: `update` if more responses may follow, `done` for the last one,
  /// `orphaned` if nobody could answer the request.
  enum class Status : uint8_t { update, done, orphaned };

  Message() = default;
  explicit Message(Kind kind, PlainValues values = {}) : values(std::move(values)), kind(kind) {}

  /// The name of a notification or request. For a response, it says what the values are, such as
  /// "data" or "error".
  std::string_view name() const noexcept { return values.name(); }

  [[no_unique_address]] PlainValues values;
  Kind kind = Kind::notification;
  Status status = Status::update;
  /// If true, the values are never logged, at any level.
  bool secret = false;
  /// The request that this message sends, cancels or answers. Null for notifications and releases.
  std::shared_ptr<Request> request;
};
static_assert(sizeof(Message) == 64);

/// The queue of messages for one universe.
class Mailbox {
 public:
  /// `wake` is called when a message arrives and none was waiting. It is called on the sender's
  /// thread, and must not use the mailbox.
  explicit Mailbox(std::function<void()> wake) : wake_(std::move(wake)) {}

  /// Adds a message. The next call of `deliver` begins with the urgent ones. Returns false if the
  /// mailbox has closed: a request is then answered as orphaned, and any other message is dropped.
  bool post(Message&& message, bool urgent = false);

  // The functions below are only for the thread that owns the mailbox.

  bool empty() const;
  /// Calls `handle` with the waiting messages, one at a time: first with all urgent ones, then with
  /// at most `most` others.
  void deliver(size_t most, const std::function<void(Message&)>& handle);
  /// Refuses all further messages. Requests that are still waiting are answered as orphaned.
  void close();

 private:
  static void orphan(Message& message);

  /// The mutex is only held very briefly, so trying again is faster than putting the thread to
  /// sleep.
  struct SpinningMutex : std::mutex {
    void lock();
  };
  CheckedMutex<SpinningMutex> mutex_;
  std::vector<Message> urgent_ GUARDED_BY(mutex_);
  // Ordinary messages, in blocks: the full blocks, and the block that is being filled.
  std::deque<std::vector<Message>> full_ GUARDED_BY(mutex_);
  std::vector<Message> ordinary_ GUARDED_BY(mutex_);
  // An empty block, reused to save an allocation.
  std::vector<Message> spare_ GUARDED_BY(mutex_);
  std::function<void()> wake_ GUARDED_BY(mutex_);
  bool closed_ GUARDED_BY(mutex_) = false;
  std::atomic<bool> hasPosts_ = false;  // changed under the lock, but read by the owner without it

  // The block that is being delivered. Only the owner uses it, so it needs no lock.
  std::vector<Message> taken_;
  size_t delivered_ = 0;
};

}  // namespace talvo
