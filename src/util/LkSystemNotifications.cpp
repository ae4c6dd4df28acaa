#include "util/LkSystemNotifications.h"

#include "core/Mutex.h"

namespace talvo {

namespace {

/// The threads that listen to notifications.
class Listeners {
 public:
  void add(std::shared_ptr<Mailbox> mailbox) {
    Lock lock(mutex_);
    mailboxes_.push_back(std::move(mailbox));
  }
  void remove(const std::shared_ptr<Mailbox>& mailbox) {
    Lock lock(mutex_);
    std::erase(mailboxes_, mailbox);
  }
  void broadcast(const PlainValues& notification) {
    Lock lock(mutex_);
    for (auto& mailbox : mailboxes_)
      mailbox->post(Message(Message::Kind::notification, notification));
  }

 private:
  Mutex mutex_;
  std::vector<std::shared_ptr<Mailbox>> mailboxes_ GUARDED_BY(mutex_);
};

/// A thread's events, by the names of their notifications.
class Streams final : public ModuleState {
 public:
  explicit Streams(Universe& universe) : universe_(universe) {
    universe.addMessageHandler(Message::Kind::notification, [this](Message& message) {
      auto found = sources_.find(message.name());
      if (found != sources_.end()) found->second->post(message.values.values());
    });
    universe.process().shared<Listeners>().add(universe.mailbox());
  }
  ~Streams() override { universe_.process().shared<Listeners>().remove(universe_.mailbox()); }
  void releaseObjects() override { sources_.clear(); }

  const SourceEvent& source(std::string_view name) {
    auto found = sources_.find(name);
    if (found == sources_.end()) found = sources_.emplace(name, LkReactive::sourceE()).first;
    return found->second;
  }

 private:
  Universe& universe_;
  std::map<std::string, SourceEvent, std::less<>> sources_;
};

}  // namespace

Event LkSystemNotifications::notificationStreamE(std::string_view name) {
  return Universe::current().state<Streams>().source(name)->relayE();
}

void LkSystemNotifications::broadcast(Process& process, std::string_view name, Args values) {
  process.shared<Listeners>().broadcast(PlainValues::named(name, values));
}

}  // namespace talvo
