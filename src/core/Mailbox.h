#pragma once

// How threads reach one another: every universe has a mailbox, which outlives it.

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "core/PlainValues.h"

namespace talvo {

class Mailbox;

/// What both sides of a request see at once: its priority, and with it whether it is still wanted.
struct RequestMark {
  static constexpr double kCanceled = -10000;
  std::atomic<double> priority = 0;
  bool isUnwanted() const noexcept { return priority.load() <= kCanceled; }
};

struct Message {
  enum class Kind : uint8_t {
    notification,
    request,
    priorityChange,
    response,
    release,  ///< the last client of a worker has left
  };
  Kind kind = Kind::notification;
  /// Keeps the values out of every log, at any level.
  bool secret = false;
  /// The name of a notification or of a request's message; a response's selector.
  std::string name;
  /// A response's status: "done" for the last answer.
  std::string status;
  PlainValues values;
  /// The request's number with its client, and where its answers go.
  uint64_t request = 0;
  std::shared_ptr<Mailbox> client;
  std::shared_ptr<RequestMark> mark;

  /// Tells the client of a request that nobody will answer it.
  void answerOrphaned() const;
};

class Mailbox {
 public:
  /// `wake` is called from any thread after something has come into an empty mailbox.
  explicit Mailbox(std::function<void()> wake) : wake_(std::move(wake)) {}

  /// False when the mailbox has closed; the message is left as it is then. Urgent ones come first.
  bool post(Message&& message, bool urgent = false);
  /// Takes at most `most` of the messages that wait, in order of delivery.
  std::deque<Message> take(size_t most);
  bool empty() const;
  /// Refuses further messages and gives those that nobody will read.
  std::deque<Message> close();

 private:
  mutable std::mutex mutex_;
  std::deque<Message> urgent_;
  std::deque<Message> ordinary_;
  std::function<void()> wake_;
  bool closed_ = false;
};

}  // namespace talvo
