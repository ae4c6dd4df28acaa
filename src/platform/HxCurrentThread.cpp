/*
 * Acts on the current thread through its Universe: posts notifications to its own mailbox,
 * registers handlers, and puts off the release of cached objects until idle time. What `send`
 * posts is meant for the handlers registered here, since both use `Message::Kind::notification`.
 */
#include "platform/HxCurrentThread.h"

#include "core/HxIdle.h"

namespace talvo::HxCurrentThread {

namespace {

void send(std::string_view name, bool isUrgent) {
  Universe::current().mailbox()->post(
      Message(Message::Kind::notification, PlainValues::named(name)), isUrgent);
}

}  // namespace

void requestIdleGC() {
  HxIdle::onIdleDo([] {
    // Looked up when the idle step runs, not when it is requested.
    Universe& universe = Universe::current();
    // An object that is kept for a generation is released at the end of the next one.
    for (int i = 0; i < 2; i++) universe.endGeneration();
    universe.runHousekeeping();
  });
}

void sendNotification(std::string_view name) { send(name, false); }
void sendNotificationASAP(std::string_view name) { send(name, true); }

void registerExternalMessageDispatchHandler(
    std::function<void(std::string_view name, Args values)> handler) {
  // The lambda owns the handler, so the handler doesn't depend on the caller's copy after this
  // function returns.
  Universe::current().addMessageHandler(Message::Kind::notification,
                                        [handler = std::move(handler)](const Message& message) {
                                          handler(message.name(), message.values.values());
                                        });
}

void registerTerminateHandler(std::function<void()> handler) {
  Universe::current().addTerminateHandler(std::move(handler));
}

}  // namespace talvo::HxCurrentThread
