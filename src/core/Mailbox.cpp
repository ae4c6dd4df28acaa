/*
 * Passes messages from posting threads to the one owner, locking only to move whole blocks. Posts
 * fill `ordinary_`, full blocks queue in `full_`, and `deliver` takes one block into `taken_`,
 * which it then works through without the lock. Only the first post after a quiet time wakes the
 * owner, so the owner must go on delivering until `empty` returns true.
 */
#include "core/Mailbox.h"

namespace talvo {

namespace {
constexpr size_t kBlock = 256;
constexpr int kTriesBeforeSleep = 100;
}  // namespace

void Mailbox::SpinningMutex::lock() {
  for (int i = 0; i < kTriesBeforeSleep; i++)
    if (try_lock()) return;
  std::mutex::lock();
}

bool Mailbox::post(Message&& message, bool urgent) {
  {
    Lock lock(mutex_);
    if (!closed_) {
      if (!urgent && ordinary_.size() == kBlock) {
        full_.push_back(std::move(ordinary_));
        ordinary_ = std::move(spare_);
        ordinary_.reserve(kBlock);
      }
      (urgent ? urgent_ : ordinary_).push_back(std::move(message));
      // Call `wake_` while holding the lock: once `close` has returned, the objects that it uses
      // may no longer exist.
      if (!hasPosts_) {
        hasPosts_ = true;
        wake_();
      }
      return true;
    }
  }
  orphan(message);
  return false;
}

void Mailbox::orphan(Message& message) {
  // A message that was already delivered is empty, and has no request.
  if (message.kind != Message::Kind::request || !message.request) return;
  Message answer(Message::Kind::response);
  answer.status = Message::Status::orphaned;
  answer.request = message.request;
  message.request->client->post(std::move(answer));
}

bool Mailbox::empty() const { return delivered_ == taken_.size() && !hasPosts_; }

void Mailbox::deliver(size_t most, const std::function<void(Message&)>& handle) {
  std::vector<Message> urgent;
  if (delivered_ == taken_.size()) {
    taken_.clear();
    delivered_ = 0;
  }
  if (hasPosts_) {
    Lock lock(mutex_);
    urgent.swap(urgent_);
    if (taken_.empty()) {
      if (full_.empty()) {
        taken_.swap(ordinary_);
      } else {
        // The used-up block keeps its memory and becomes the spare for the next time `ordinary_`
        // fills up.
        spare_ = std::exchange(taken_, std::move(full_.front()));
        full_.pop_front();
      }
    }
    // No need to look at `full_`: a block moves there only when another message follows it into
    // `ordinary_`.
    hasPosts_ = !ordinary_.empty();
  }
  for (Message& message : urgent) handle(message);
  for (; most > 0 && delivered_ < taken_.size(); most--) {
    // Moved out and counted before the call, so `handle` may close the mailbox, which clears
    // `taken_`.
    Message message = std::move(taken_[delivered_++]);
    handle(message);
  }
}

void Mailbox::close() {
  std::deque<std::vector<Message>> rest;
  {
    Lock lock(mutex_);
    closed_ = true;
    hasPosts_ = false;
    wake_ = nullptr;
    rest.swap(full_);
    rest.push_front(std::move(taken_));
    rest.push_back(std::move(ordinary_));
    rest.push_back(std::move(urgent_));
  }
  taken_.clear();
  delivered_ = 0;
  // Done without the lock, because each answer locks the client's mailbox, which could be this
  // one.
  for (auto& block : rest)
    for (Message& message : block) orphan(message);
}

}  // namespace talvo
