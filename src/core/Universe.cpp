#include "core/Universe.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "core/FirstTime.h"
#include "core/HxDebugTraceback.h"
#include "core/LkCancelErrors.h"

namespace talvo {

namespace {

constexpr size_t kMessagesPerRound = 100;
constexpr uint64_t kMessagesBetweenHousekeeping = 1000;
constexpr double kGeneration = 1;  // seconds
constexpr int kLettingGo = 100;    // passes in which objects may still be released

}  // namespace

constinit thread_local Universe* Universe::current_ = nullptr;

void Universe::failAt(const std::string& misuse) noexcept {
  std::string where = current_ ? " (" + current_->name_ + ")" : "";
  std::fprintf(stderr, "%s%s.\n%s\n", misuse.c_str(), where.c_str(),
               HxDebugTraceback::traceback().toText().c_str());
  std::abort();
}

Universe::Universe(Process& process, std::string name, std::function<void()> wake)
    : process_(process),
      name_(std::move(name)),
      // Allocated separately, since other threads write to it, and would slow down access to the
      // members nearby.
      mailbox_(new Mailbox(std::move(wake))),
      housekeepingAt_(kMessagesBetweenHousekeeping),
      begun_(process.clock().monotonic()),
      generationEnded_(begun_) {}

Universe::~Universe() {
  end();
  // Objects that leaked must not access this universe when they are destroyed later.
  for (Object* object = alive_; object;) {
    Object* next = object->next_;
    object->previous_ = object->next_ = nullptr;
    object = next;
  }
}

ModuleState& Universe::findState(TypeKey key, StateMaker make) {
  auto found = std::ranges::find(states_, key, &decltype(states_)::value_type::first);
  ModuleState* state;
  if (found != states_.end()) {
    state = found->second.get();
  } else {
    // The constructor may create other states that it needs. They come first in the list, and are
    // freed last.
    auto made = make(*this);
    state = made.get();
    states_.emplace_back(key, std::move(made));
  }
  slots_[reinterpret_cast<uintptr_t>(key) & (slots_.size() - 1)] = {key, state};
  return *state;
}

void Universe::addMessageHandler(Message::Kind kind, std::function<void(Message&)> handler) {
  messageHandlers_[static_cast<size_t>(kind)].push_back(std::move(handler));
}

void Universe::addTerminateHandler(std::function<void()> handler) {
  terminateHandlers_.push_back(std::move(handler));
}

bool Universe::isPulseDue() const { return pulseAt_ <= process_.clock().monotonic(); }

double Universe::generationEnds() const {
  bool wouldDrop = !young_.empty() || !old_.empty() || pool_.isWorthATrim();
  return wouldDrop ? generationEnded_ + kGeneration : kNever;
}

bool Universe::isGenerationOver() const { return generationEnds() <= process_.clock().monotonic(); }

double Universe::nextDue() const {
  if (idleRequested_ || housekeepingRequested_ || !mailbox_->empty())
    return process_.clock().monotonic();
  return std::min(pulseAt_, generationEnds());
}

void Universe::round() {
  Entered entered(*this);
  mailbox_->deliver(kMessagesPerRound, [this](Message& message) { deliver(message); });
  if (isPulseDue()) {
    pulseAt_ = kNever;
    if (pulseHandler_) guarded("a timer", pulseHandler_);
  }
  if (mailbox_->empty() && !isPulseDue()) stepIdly();
}

void Universe::stepIdly() {
  if (housekeepingRequested_ || isGenerationOver()) runHousekeeping();
  if (std::exchange(idleRequested_, false) && idleHandler_) guarded("idle work", idleHandler_);
}

void Universe::runUntilQuiet() {
  while (nextDue() <= process_.clock().monotonic()) round();
}

void Universe::deliver(Message& message) {
  ++messagesDelivered_;
  for (auto& handler : messageHandlers_[static_cast<size_t>(message.kind)])
    guarded("a message", [&] { handler(message); });
  if (messagesDelivered_ >= housekeepingAt_) runHousekeeping();
}

void Universe::reportError(std::string_view what) noexcept {
  if (LkCancelErrors::isCancelError()) return;
  Process& process = current().process();
  const std::string text = "Error in '" + std::string(what) + "': " + currentErrorMessage();
  if (process.debug() || isFirstTime(text)) process.print(text);
}

void Universe::runHousekeeping() {
  housekeepingRequested_ = false;
  housekeepingAt_ = messagesDelivered_ + kMessagesBetweenHousekeeping;
  if (isGenerationOver()) endGeneration();
  for (auto& work : housekeeping_) guarded("housekeeping", work);
}

void Universe::endGeneration() {
  generationEnded_ = process_.clock().monotonic();
  generation_++;
  // Destroying objects may add others to the young generation.
  std::exchange(old_, std::exchange(young_, {})).clear();
  if (pool_.isWorthATrim()) pool_.trim();
}

std::map<std::string, size_t, std::less<>> Universe::liveObjects() const {
  std::map<std::string, size_t, std::less<>> counts;
  for (Object* object = alive_; object; object = object->next_)
    ++counts[std::string(object->className())];
  if (tables_ > 0) counts["table"] = tables_;
  return counts;
}

std::map<std::string, size_t, std::less<>> Universe::end() {
  if (std::exchange(ended_, true)) return {};
  Entered entered(*this);
  for (auto& handler : terminateHandlers_) guarded("a terminate handler", handler);
  mailbox_->close();

  terminateHandlers_.clear();
  for (auto& handlers : messageHandlers_) handlers.clear();
  idleHandler_ = pulseHandler_ = nullptr;
  for (int pass = 0; (alive_ || tables_ > 0) && pass < kLettingGo; pass++) {
    for (size_t i = states_.size(); i-- > 0;) states_[i].second->releaseObjects();
    endGeneration();
    runHousekeeping();
  }
  // Values that aren't counted as objects may still be kept alive, from the last two generations.
  endGeneration();
  endGeneration();
  auto leaked = liveObjects();
  housekeeping_.clear();
  while (!states_.empty()) {
    // If a destructor asks for a state that was already freed, a new one is created.
    auto last = std::move(states_.back().second);
    states_.pop_back();
    slots_ = {};
  }
  return leaked;
}

}  // namespace talvo
