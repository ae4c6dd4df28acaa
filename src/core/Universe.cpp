#include "core/Universe.h"

#include <algorithm>

namespace talvo {

namespace {

constexpr size_t kMessagesPerRound = 100;
constexpr unsigned kMessagesBetweenHousekeeping = 1000;
constexpr double kGeneration = 1;  // seconds
constexpr int kLettingGo = 100;    // passes in which objects may still go

}  // namespace

constinit thread_local Universe* Universe::current_ = nullptr;

Universe::Universe(Process& process, std::string name, std::function<void()> wake)
    : process_(process),
      name_(std::move(name)),
      mailbox_(std::make_shared<Mailbox>(std::move(wake))),
      generationEnded_(process.clock().monotonic()) {}

Universe::~Universe() {
  end();
  // Whatever leaked must not look for this universe when it goes.
  for (Object* object = alive_; object;) {
    Object* next = object->next_;
    object->previous_ = object->next_ = nullptr;
    object = next;
  }
  for (FreeBlock* block : freeBlocks_)
    while (block) ::operator delete(std::exchange(block, block->next));
}

ModuleState& Universe::findState(TypeKey key, StateMaker make) {
  auto found = std::ranges::find(states_, key, &decltype(states_)::value_type::first);
  ModuleState* state;
  if (found != states_.end()) {
    state = found->second.get();
  } else {
    // Making a state may make those that it needs: they come first and go last.
    auto made = make(*this);
    state = made.get();
    states_.emplace_back(key, std::move(made));
  }
  slots_[reinterpret_cast<uintptr_t>(key) & (slots_.size() - 1)] = {key, state};
  return *state;
}

void Universe::setMessageHandler(Message::Kind kind, Handler handler) {
  messageHandlers_[static_cast<size_t>(kind)] = std::move(handler);
}

void Universe::requestPulseAfterDelay(double seconds) {
  pulses_.push_back(process_.clock().monotonic() + seconds);
  std::ranges::push_heap(pulses_, std::greater());
}

void Universe::addTerminateHandler(std::function<void()> handler) {
  terminateHandlers_.push_back(std::move(handler));
}

bool Universe::isPulseDue() const {
  return !pulses_.empty() && pulses_.front() <= process_.clock().monotonic();
}

bool Universe::isGenerationOver() const {
  return (!young_.empty() || !old_.empty()) &&
         process_.clock().monotonic() >= generationEnded_ + kGeneration;
}

double Universe::nextDue() const {
  if (idleRequested_ || housekeepingRequested_ || !mailbox_->empty())
    return process_.clock().monotonic();
  double due = pulses_.empty() ? kNever : pulses_.front();
  if (!young_.empty() || !old_.empty()) due = std::min(due, generationEnded_ + kGeneration);
  return due;
}

void Universe::round() {
  Entered entered(*this);
  for (Message& message : mailbox_->take(kMessagesPerRound)) {
    deliver(message);
    if (++messagesSinceHousekeeping_ >= kMessagesBetweenHousekeeping) keepHouse();
  }
  if (isPulseDue()) {
    while (isPulseDue()) {
      std::ranges::pop_heap(pulses_, std::greater());
      pulses_.pop_back();
    }
    if (pulseHandler_) step("a timer", pulseHandler_);
  }
  if (mailbox_->empty() && !isPulseDue()) stepIdly();
}

void Universe::stepIdly() {
  if (housekeepingRequested_) keepHouse();
  if (isGenerationOver()) endGeneration();
  if (std::exchange(idleRequested_, false) && idleHandler_) step("idle work", idleHandler_);
}

void Universe::runUntilQuiet() {
  while (nextDue() <= process_.clock().monotonic()) round();
}

void Universe::deliver(Message& message) {
  const Handler& handler = messageHandlers_[static_cast<size_t>(message.kind)];
  if (handler) step("a message", [&] { handler(message); });
}

void Universe::step(const char* what, const std::function<void()>& work) {
  try {
    work();
  } catch (...) {
    // Whoever waits for a result has been told by the engine that ran the work; the thread goes on.
    process_.print(name_ + ": error in " + what + ": " + currentErrorMessage());
  }
}

void Universe::keepHouse() {
  housekeepingRequested_ = false;
  messagesSinceHousekeeping_ = 0;
  for (auto& work : housekeeping_) step("housekeeping", work);
}

void Universe::endGeneration() {
  ++generation_;
  generationEnded_ = process_.clock().monotonic();
  // Dropping objects may bring new ones into the young generation.
  auto dropped = std::exchange(old_, std::exchange(young_, {}));
}

std::map<std::string, size_t, std::less<>> Universe::liveObjects() const {
  std::map<std::string, size_t, std::less<>> counts;
  for (Object* object = alive_; object; object = object->next_)
    ++counts[std::string(object->className())];
  return counts;
}

std::map<std::string, size_t, std::less<>> Universe::end() {
  if (std::exchange(ended_, true)) return {};
  Entered entered(*this);
  for (auto& handler : terminateHandlers_) step("a terminate handler", handler);
  for (const Message& message : mailbox_->close()) message.answerOrphaned();

  terminateHandlers_.clear();
  for (auto& handler : messageHandlers_) handler = nullptr;
  idleHandler_ = pulseHandler_ = nullptr;
  for (int pass = 0; alive_ && pass < kLettingGo; pass++) {
    for (size_t i = states_.size(); i-- > 0;) states_[i].second->letGo();
    endGeneration();
    keepHouse();
  }
  auto leaked = liveObjects();
  housekeeping_.clear();
  while (!states_.empty()) states_.pop_back();
  return leaked;
}

}  // namespace talvo
