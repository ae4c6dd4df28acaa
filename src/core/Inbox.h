#pragma once

// Sends structs from any thread to one universe. The platform's own threads use it, for example to
// deliver responses from servers.
//
//   Inbox<HttpResponse> answers("answers", [this](HttpResponse answer) { show(answer); });
//   server.ask(request, answers.sender());
//
// What is sent must be safe to share between threads: texts, SharedBytes and atomics are,
// references to a universe's objects aren't.

#include <functional>
#include <memory>
#include <vector>

#include "core/Mutex.h"
#include "core/Universe.h"

namespace talvo {

template <class T>
class Inbox {
 public:
  /// Calls `receive` on the current thread for everything that is sent. Create it in a module's
  /// state, since it listens until its universe ends. The name must be unique in the universe.
  Inbox(std::string name, std::function<void(T)> receive)
      : queue_(std::make_shared<Queue>(std::move(name), Universe::current().mailbox())) {
    Universe::current().addMessageHandler(
        Message::Kind::notification,
        [queue = queue_, receive = std::move(receive)](const Message& message) {
          if (message.name() != queue->name) return;
          for (T& thing : queue->take())
            Universe::guarded(queue->name, [&] { receive(std::move(thing)); });
        });
  }

  /// Returns a function that sends to this inbox and can be called from any thread. Once the
  /// universe has ended, the function does nothing.
  std::function<void(T)> sender() const {
    return [queue = queue_](T thing) { queue->put(std::move(thing)); };
  }

 private:
  struct Queue {
    Queue(std::string name, std::shared_ptr<Mailbox> mailbox)
        : name(std::move(name)), mailbox(std::move(mailbox)) {}

    void put(T thing) {
      {
        Lock lock(mutex);
        waiting.push_back(std::move(thing));
        if (waiting.size() > 1) return;
      }
      if (!mailbox->post(Message(Message::Kind::notification, PlainValues::named(name)))) take();
    }
    std::vector<T> take() {
      Lock lock(mutex);
      return std::exchange(waiting, {});
    }

    const std::string name;
    const std::shared_ptr<Mailbox> mailbox;
    Mutex mutex;
    std::vector<T> waiting GUARDED_BY(mutex);
  };
  std::shared_ptr<Queue> queue_;
};

}  // namespace talvo
