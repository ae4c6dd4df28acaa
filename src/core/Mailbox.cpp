#include "core/Mailbox.h"

namespace talvo {

void Message::answerOrphaned() const {
  if (kind != Kind::request || !client) return;
  Message answer;
  answer.kind = Kind::response;
  answer.status = "orphaned";
  answer.request = request;
  client->post(std::move(answer));
}

bool Mailbox::post(Message&& message, bool urgent) {
  bool wasEmpty;
  {
    std::scoped_lock lock(mutex_);
    if (closed_) return false;
    wasEmpty = urgent_.empty() && ordinary_.empty();
    (urgent ? urgent_ : ordinary_).push_back(std::move(message));
  }
  if (wasEmpty) wake_();
  return true;
}

std::deque<Message> Mailbox::take(size_t most) {
  std::deque<Message> taken;
  std::scoped_lock lock(mutex_);
  taken.swap(urgent_);
  if (taken.empty() && ordinary_.size() <= most) {
    taken.swap(ordinary_);
    return taken;
  }
  while (taken.size() < most && !ordinary_.empty()) {
    taken.push_back(std::move(ordinary_.front()));
    ordinary_.pop_front();
  }
  return taken;
}

bool Mailbox::empty() const {
  std::scoped_lock lock(mutex_);
  return urgent_.empty() && ordinary_.empty();
}

std::deque<Message> Mailbox::close() {
  std::scoped_lock lock(mutex_);
  closed_ = true;
  std::deque<Message> rest;
  rest.swap(urgent_);
  for (Message& message : ordinary_) rest.push_back(std::move(message));
  ordinary_.clear();
  return rest;
}

}  // namespace talvo
