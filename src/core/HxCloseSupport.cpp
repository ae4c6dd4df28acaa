#include "core/HxCloseSupport.h"

#include <algorithm>
#include <variant>

#include "core/Error.h"
#include "core/Universe.h"

namespace talvo {

/// A thread's close queue, a stack, and what was dropped unclosed.
class CloseQueue final : public ModuleState {
 public:
  explicit CloseQueue(Universe& universe) : universe_(universe) {
    universe.addTerminateHandler([this] { closeAllThatMust(); });
    universe.addHousekeeping([this] { closeDropped(); });
  }
  static CloseQueue& current() { return Universe::current().state<CloseQueue>(); }

  void letGo() override { closeDropped(); }

  void push(Ref<Closeable> object) {
    if (!object || object->mark_ != Closeable::Mark::open) return;
    object->mark_ = Closeable::Mark::queued;
    stack_.emplace_back(std::move(object));
  }
  void push(std::function<void()> action) { stack_.emplace_back(std::move(action)); }

  void run() {
    if (std::exchange(draining_, true)) return;
    while (!stack_.empty()) {
      auto item = std::move(stack_.back());
      stack_.pop_back();
      if (auto* object = std::get_if<Ref<Closeable>>(&item)) {
        (*object)->close();
        (*object)->mark_ = Closeable::Mark::closed;
      } else {
        guarded(std::get<std::function<void()>>(item));
      }
    }
    draining_ = false;
  }
  bool isDraining() const noexcept { return draining_; }

  /// A failing close is nobody else's trouble; it shows in debug mode.
  void guarded(const std::function<void()>& work) noexcept {
    try {
      work();
    } catch (...) {
      if (universe_.process().debug())
        universe_.process().print("Error while closing: " + currentErrorMessage());
    }
  }

  /// Closes the object at the next idle step; `unlessRevived` spares it when somebody holds it by
  /// then.
  void drop(Closeable* object, bool unlessRevived) {
    dropped_.push_back({Ref<Closeable>(object), unlessRevived});
    universe_.requestHousekeeping();
  }

  bool closeDropped() {
    if (dropped_.empty()) return false;
    for (auto& [object, unlessRevived] : std::exchange(dropped_, {})) {
      if (unlessRevived && object->references() > 1) continue;
      object->mustClose_ = false;
      object->close();
    }
    return true;
  }

 private:
  void closeAllThatMust() {
    std::vector<Weak<Closeable>> objects;
    for (Object* object = universe_.firstAlive(); object; object = object->nextAlive())
      if (auto* closeable = dynamic_cast<Closeable*>(object);
          closeable && closeable->closesWithThread_)
        objects.emplace_back(closeable);
    for (auto& object : objects)
      if (auto alive = object.lock()) alive->close();
  }

  Universe& universe_;
  std::vector<std::variant<Ref<Closeable>, std::function<void()>>> stack_;
  struct Dropped {
    Ref<Closeable> object;
    bool unlessRevived;
  };
  std::vector<Dropped> dropped_;
  bool draining_ = false;
};

void Closeable::close() {
  if (bounced_) return;
  Ref<Closeable> alive(this);
  if (willClose()) CloseQueue::current().guarded([this] { onClose(); });
}

bool Closeable::willClose() {
  if (mark_ == Mark::closed) return false;
  mark_ = Mark::closed;
  beginClosing();
  if (!companions_ && !keepsakes_) return true;
  CloseQueue& queue = CloseQueue::current();
  if (auto companions = std::move(companions_)) {
    for (auto& target : companions->targets) queue.push(target.lock());
    for (auto& action : companions->actions) queue.push(std::move(action));
  }
  if (keepsakes_)
    for (auto& place : keepsakes_->places)
      if (place.object && place.closesIt) queue.push(place.object);
  queue.run();
  return true;
}

uint32_t Closeable::keep(Ref<Closeable> object, bool closesIt) {
  if (!keepsakes_) keepsakes_ = std::make_unique<Keepsakes>();
  auto& [places, firstFree, count] = *keepsakes_;
  ++count;
  uint32_t ticket = firstFree;
  if (ticket == places.size()) {
    places.push_back({std::move(object), closesIt, 0});
    ++firstFree;
  } else {
    firstFree = places[ticket].nextFree;
    places[ticket] = {std::move(object), closesIt, 0};
  }
  return ticket;
}

void Closeable::letGo(uint32_t ticket) {
  auto& [places, firstFree, count] = *keepsakes_;
  places[ticket].nextFree = std::exchange(firstFree, ticket);
  --count;
  places[ticket].object = nullptr;  // last, since it may bring down this very object
}

void Closeable::addCloseTarget(Closeable* target, bool repeat) {
  if (!target) return;
  if (mark_ != Mark::open) throw Error("addCloseTarget: source for close has already been closed");
  if (target->hasBeenOrWillBeClosed()) return;
  if (!companions_) companions_ = std::make_unique<Companions>();
  auto& targets = companions_->targets;
  // Targets that went unclosed leave their places.
  std::erase_if(targets, [](const Weak<Closeable>& known) { return !known; });
  if (std::ranges::any_of(targets, [&](auto& known) { return known.get() == target; })) {
    if (!repeat) throw Error("Can only add a close target once.");
    return;
  }
  targets.emplace_back(target);
}

void Closeable::removeCloseTarget(Closeable* target) {
  if (companions_)
    std::erase_if(companions_->targets, [&](auto& known) { return known.get() == target; });
}

void Closeable::addAsCloseTargetOf(Closeable* source) {
  if (!source) throw Error("addCloseTarget: self is not a viable close source");
  source->addCloseTarget(this);
}

void Closeable::addCloseAction(std::function<void()> action) {
  if (!action) throw Error("addCloseAction: an action is missing");
  if (mark_ != Mark::open) throw Error("addCloseAction: source for close has already been closed");
  if (!companions_) companions_ = std::make_unique<Companions>();
  companions_->actions.push_back(std::move(action));
}

void Closeable::mustClose() {
  mustClose_ = true;
  HxCloseSupport::mustCloseAtThreadTermination(this);
}

void Closeable::forgetCompanions() noexcept {
  auto companions = std::move(companions_);
  auto keepsakes = std::move(keepsakes_);
}

void Closeable::unreferenced() noexcept {
  if (outlivesItsReferences()) {
    CloseQueue::current().drop(this, true);
  } else {
    destroy();
  }
}

Closer& Closer::operator=(Closer&& other) noexcept {
  std::swap(object_, other.object_);
  return *this;
}

Closer::~Closer() {
  if (object_ && !object_->hasBeenOrWillBeClosed())
    CloseQueue::current().drop(object_.get(), false);
}

void Closer::close() {
  if (auto object = std::exchange(object_, nullptr)) {
    HxCloseSupport::enqueueTargetForClose(std::move(object));
    HxCloseSupport::runCloseQueue();
  }
}

namespace HxCloseSupport {

void enqueueTargetForClose(Ref<Closeable> object) { CloseQueue::current().push(std::move(object)); }
void enqueueTargetForClose(std::function<void()> action) {
  CloseQueue::current().push(std::move(action));
}
void runCloseQueue() { CloseQueue::current().run(); }
bool isProcessingCloseNetwork() { return CloseQueue::current().isDraining(); }
void mustCloseAtThreadTermination(Closeable* object) {
  CloseQueue::current();
  object->closesWithThread_ = true;
}
bool processGCQueue() { return CloseQueue::current().closeDropped(); }

}  // namespace HxCloseSupport

}  // namespace talvo
