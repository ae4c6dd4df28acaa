#include "tools/NyDebugLoop.h"

#include "core/Table.h"
#include "platform/Threads.h"
#include "tools/NyDebugBottleneck.h"

namespace talvo {

namespace {

constexpr std::string_view kErrand = "NyDebugLoop";

/// What lies between the code that a developer looks for and the look itself.
bool isOfDebugger(const Traceback::Place& place) {
  constexpr std::string_view kFiles[] = {"Error.cpp", "HxDebugTraceback.cpp",
                                         "LinuxStackReader.cpp", "NyDebugger.cpp",
                                         "NyDebugLoop.cpp"};
  return std::ranges::find(kFiles, place.file) != std::end(kFiles);
}

}  // namespace

DebuggedThread::DebuggedThread(unsigned id, Universe& universe)
    : id(id),
      name(universe.name().empty() ? "Unnamed" : universe.name()),
      readStack(universe.process().use<Threads>().stackReader()),
      mailbox_(universe.mailbox()) {}

void DebuggedThread::send(Errand<NyDebugLoop> errand) {
  errands_.enqueue(std::move(errand));
  mailbox_->post(Message(Message::Kind::notification, PlainValues::named(kErrand)), true);
}

void NyDebugLoop::begin(NyDebugBottleneck& hub, unsigned id) {
  Universe& universe = Universe::current();
  thread_ = std::make_shared<DebuggedThread>(id, universe);
  hub_ = &hub;
  universe.addMessageHandler(Message::Kind::notification, [this](const Message& message) {
    if (message.name() == kErrand) runErrands();
  });
  universe.addTerminateHandler([this] { end(); });
  hub.post([thread = thread_](NyDebugBottleneck& hub) { hub.addThread(thread); });
}

void NyDebugLoop::end() {
  hub_->post([thread = std::exchange(thread_, nullptr)](NyDebugBottleneck& hub) {
    hub.removeThread(*thread);
  });
}

void NyDebugLoop::runErrands() {
  while (auto errand = thread_->errands_.dequeue(0)) (*errand)(*this);
  if (std::exchange(willPause_, false)) halt("pause");
}

void NyDebugLoop::halt(std::string_view reason) noexcept {
  if (!thread_ || isHalted_) return;
  isHalted_ = true;
  reason_ = reason;
  stack_ = HxDebugTraceback::traceback();
  hub_->post([thread = thread_](NyDebugBottleneck& hub) { hub.addHalted(thread); });
  while (isHalted_) {
    auto errand = thread_->errands_.dequeue();
    Universe::current().guarded("an errand of the debugger", [&] { errand(*this); });
  }
  stack_ = {};
}

PlainValues NyDebugLoop::inspect(const std::string& command, const PlainValues&) {
  try {
    if (command != "traceback") throw Error("There is no script to look into");
    Table frames = framesOf(stack_);
    frames.set("reason", reason_);
    frames.set("thread", thread_->id);
    return PlainValues::named("data", Value(frames));
  } catch (const std::exception& error) {
    return PlainValues::named("error", Value(error.what()));
  }
}

Table NyDebugLoop::framesOf(const Traceback& stack) {
  Table frames;
  for (const Traceback::Place& place : stack.places()) {
    if (frames.length() == 0 && isOfDebugger(place)) continue;
    frames.append(Table{{"name", place.function.empty() ? "< ? >" : place.function},
                        {"namewhat", ""},
                        {"what", "C++"},
                        {"chunk", place.file},
                        {"currentline", place.line}});
  }
  return frames;
}

}  // namespace talvo
