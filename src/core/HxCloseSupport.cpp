/*
 * Closes objects along with what depends on them, and later closes those that were dropped while
 * open. Closeable::close marks the object, puts its targets, actions and closing kept objects on
 * the thread's CloseQueue and runs that queue; a run inside a run returns at once, so a loop
 * replaces recursion. An object that must close but loses its last reference, or whose Closer is
 * destroyed, goes to a list of dropped objects, which housekeeping empties. The object's mark
 * keeps it from being closed twice.
 */
#include "core/HxCloseSupport.h"

#include <algorithm>
#include <variant>

#include "core/Error.h"
#include "core/Universe.h"

namespace talvo {

/// The thread's close queue (in fact a stack), and the objects that were dropped without being
/// closed.
class CloseQueue final : public ModuleState {
 public:
  explicit CloseQueue(Universe& universe) : universe_(universe) {
    // Runs after all other terminate handlers, since these may close the objects that they hold.
    universe.addTerminateHandler(
        [this] { universe_.addTerminateHandler([this] { closeAllThatMust(); }); });
    universe.addHousekeeping([this] { closeDropped(); });
  }
  static CloseQueue& current() { return Universe::current().state<CloseQueue>(); }

  void releaseObjects() override {
    enqueueHook = nullptr;
    closeDropped();
  }

  using Hook = std::function<void(const Closeable* object)>;
  Hook enqueueHook;

  void push(Ref<Closeable> object) {
    if (!object || object->mark_ != Closeable::Mark::open) return;
    callHook(object.get());
    object->mark_ = Closeable::Mark::queued;
    stack_.emplace_back(std::move(object));
  }
  void push(std::function<void()> action) {
    if (!action) return;
    callHook(nullptr);
    stack_.emplace_back(std::move(action));
  }

  // Takes the newest item first. With targets A and B and an action X, in the order in which
  // closeTargets queues them, X runs, then B closes, then A. A call during a run returns at once,
  // and the loop that is already running takes up what was added.
  void run() {
    if (std::exchange(draining_, true)) return;
    while (!stack_.empty()) {
      // Moved out before it is popped and run, since closing may push more items and move the
      // stack's storage.
      auto item = std::move(stack_.back());
      stack_.pop_back();
      // The mark is set here as well because close returns early for an object that bounces
      // closure.
      if (auto* object = std::get_if<Ref<Closeable>>(&item)) {
        (*object)->close();
        (*object)->mark_ = Closeable::Mark::closed;
      } else {
        Universe::guarded("a close action", std::get<std::function<void()>>(item));
      }
    }
    draining_ = false;
  }
  bool isDraining() const noexcept { return draining_; }

  struct Dropped {
    Ref<Closeable> object;
    const char* label;
    Traceback created;
    bool unlessRevived;
  };
  /// Closes the object at the next idle step. With `unlessRevived`, the object is spared if
  /// somebody has taken a reference to it by then.
  void drop(Dropped dropped) {
    dropped_.push_back(std::move(dropped));
    universe_.requestHousekeeping();
  }

  // Takes the whole list first, so that objects dropped meanwhile collect in a new list for a
  // later idle step. Returns true even if all of them are spared.
  bool closeDropped() {
    if (dropped_.empty()) return false;
    for (const Dropped& dropped : std::exchange(dropped_, {})) {
      Closeable& object = *dropped.object;
      // The list holds one reference itself, so a count of 2 means that somebody else has the
      // object again.
      if (dropped.unlessRevived && object.references() > 1) continue;
      if (object.hasBeenOrWillBeClosed()) continue;
      report(dropped);
      // Otherwise an object that bounces closure would stay open and, on losing its last
      // reference, land in the list again.
      object.mustClose_ = false;
      object.close();
    }
    return true;
  }

 private:
  void callHook(const Closeable* object) const {
    if (!enqueueHook) return;
    // Call a copy, since the hook may replace itself. An error in it mustn't keep the targets that
    // follow from closing.
    Universe::guarded("the hook of the close queue", [&, hook = enqueueHook] { hook(object); });
  }

  void report(const Dropped& dropped) {
    if (!dropped.created) return;  // outside debug mode, or the object needn't be closed by hand
    std::string label = *dropped.label ? " (" + std::string(dropped.label) + ")" : "";
    universe_.process().print(
        "Closing target in thread " + universe_.name() + " due to GC" + label + ": " +
        dropped.object->toText() +
        "\nObject was created at: " + dropped.created.toText({"HxCloseSupport"}));
  }

  void closeAllThatMust() {
    closeDropped();
    // Only queues objects during the walk, since closing them here could destroy objects and break
    // the chain.
    for (Object* object = universe_.firstAlive(); object; object = object->nextAlive()) {
      auto* closeable = dynamic_cast<Closeable*>(object);
      if (closeable && (closeable->mustClose_ || closeable->closesWithThread_))
        push(Ref<Closeable>(closeable));
    }
    run();
  }

  Universe& universe_;
  std::vector<std::variant<Ref<Closeable>, std::function<void()>>> stack_;
  std::vector<Dropped> dropped_;
  bool draining_ = false;
};

void Closeable::close() {
  if (bounced_) return;
  // A target or action may release the last reference to this object, which onClose still needs.
  Ref<Closeable> alive(this);
  if (closeTargets()) Universe::guarded("closing", [this] { onClose(); });
}

// Returns false if the object has closed already. Marking it first ends cycles: if A and B target
// each other, closing A closes B, whose push of A is ignored.
bool Closeable::closeTargets() {
  if (mark_ == Mark::closed) return false;
  mark_ = Mark::closed;
  beginClosing();
  if (!closeWork_ && !keptObjects_) return true;
  CloseQueue& queue = CloseQueue::current();
  // The move empties the member, so the targets and actions are released once they are queued.
  if (auto closeWork = std::move(closeWork_)) {
    for (auto& target : closeWork->targets.all()) queue.push(target.lock());
    for (auto& action : closeWork->actions) queue.push(std::move(action));
  }
  if (keptObjects_)
    for (auto& slot : keptObjects_->slots)
      if (slot.object && slot.closesIt) queue.push(slot.object);
  queue.run();
  return true;
}

// Free slots form a chain from firstFree that ends at slots.size(). After tickets 0, 1 and 2,
// dropping 1 sets firstFree to 1 and that slot's nextFree to 3; the next keep reuses 1, and the
// one after it appends slot 3.
uint32_t Closeable::keep(Ref<Closeable> object, bool closesIt) {
  if (!keptObjects_) keptObjects_ = std::make_unique<KeptObjects>();
  auto& [slots, firstFree, count] = *keptObjects_;
  ++count;
  uint32_t ticket = firstFree;
  if (ticket == slots.size()) {
    slots.push_back({std::move(object), closesIt, 0});
    ++firstFree;
  } else {
    firstFree = slots[ticket].nextFree;
    slots[ticket] = {std::move(object), closesIt, 0};
  }
  return ticket;
}

void Closeable::dropKept(uint32_t ticket) {
  auto& [slots, firstFree, count] = *keptObjects_;
  slots[ticket].nextFree = std::exchange(firstFree, ticket);
  --count;
  slots[ticket].object = nullptr;  // last, since this may destroy this object
}

namespace {

/// Raises an Error for a mistake of the caller. In debug mode the console also shows a stack trace.
[[noreturn]] void refuse(const std::string& message, const std::string& printed) {
  Process& process = Universe::current().process();
  if (process.debug())
    process.print(printed + "\n" + HxDebugTraceback::traceback().toText({"HxCloseSupport"}));
  throw Error(message);
}
[[noreturn]] void refuse(const std::string& message) { refuse(message, message + ":"); }

}  // namespace

Closeable::CloseWork& Closeable::closeWork() {
  if (!closeWork_) closeWork_ = std::make_unique<CloseWork>();
  return *closeWork_;
}

void Closeable::addCloseTarget(Closeable* target, bool repeat) {
  if (!target) return;
  if (mark_ != Mark::open) refuse("addCloseTarget: source for close has already been closed");
  if (target->hasBeenOrWillBeClosed()) return;
  if (!closeWork().targets.add(target) && !repeat)
    refuse("Can only add a close target once.",
           "Can only add a close target once: " + toText() + " -> " + target->toText());
}

void Closeable::removeCloseTarget(Closeable* target) {
  if (target && closeWork_) closeWork_->targets.remove(target);
}

bool Closeable::Targets::add(Weak<Closeable> target) {
  if (find(target) < all_.size()) return false;
  if (all_.size() >= tidiesAt_) tidy();
  if (!indexes_.empty()) indexes_[target.identity()] = all_.size();
  all_.push_back(std::move(target));
  return true;
}

void Closeable::Targets::remove(const Weak<Closeable>& target) {
  const size_t index = find(target);
  if (index == all_.size()) return;
  // Emptied rather than erased, so that the positions stored in indexes_ stay right.
  all_[index] = {};
  if (indexes_.erase(target.identity()) > 0 && indexes_.empty()) *this = {};
}

// Returns all_.size() if the target isn't there. While indexes_ is empty, the list is searched one
// by one.
size_t Closeable::Targets::find(const Weak<Closeable>& target) const {
  if (indexes_.empty()) return std::ranges::find(all_, target) - all_.begin();
  auto found = indexes_.find(target.identity());
  return found == indexes_.end() ? all_.size() : found->second;
}

void Closeable::Targets::tidy() {
  std::erase_if(all_, [](const Weak<Closeable>& known) { return !known; });
  // Doubling keeps tidying rare: with 16 targets alive the index is built and the next tidying
  // comes at 32; with 10 alive it comes at 16 again.
  tidiesAt_ = std::max(kMany, 2 * all_.size());
  indexes_.clear();
  if (all_.size() < kMany) return;
  for (size_t index = 0; index < all_.size(); index++) indexes_[all_[index].identity()] = index;
}

void Closeable::addAsCloseTargetOf(Closeable* source) {
  if (!source) refuse("addCloseTarget: self is not a viable close source");
  source->addCloseTarget(this);
}

void Closeable::addCloseAction(std::function<void()> action) {
  if (!action) refuse("addCloseAction: an action is missing");
  if (mark_ != Mark::open) refuse("addCloseAction: source for close has already been closed");
  closeWork().actions.push_back(std::move(action));
}

void Closeable::mustClose() {
  if (Universe::current().process().debug()) closeWork().created = HxDebugTraceback::traceback();
  closeWhenUnused();
}

void Closeable::closeWhenUnused() {
  mustClose_ = true;
  // Creates the queue now, so that its terminate handler is registered before the thread ends.
  CloseQueue::current();
}

void Closeable::releaseWithoutClosing() noexcept {
  // Local owners empty the members before anything is destroyed, since a destructor may reach back
  // to this object.
  auto closeWork = std::move(closeWork_);
  auto keptObjects = std::move(keptObjects_);
}

void Closeable::unreferenced() noexcept {
  if (outlivesItsReferences()) return closeWhenIdle();
  destroy();
}

void Closeable::closeWhenIdle() noexcept {
  // Copied rather than moved, as a revived object may be dropped again.
  Traceback created = closeWork_ ? closeWork_->created : Traceback();
  CloseQueue::current().drop({Ref<Closeable>(this), "mustClose", std::move(created), true});
}

Closer::Closer(Ref<Closeable> object, const char* label, Traceback created)
    : object_(std::move(object)), label_(label), created_(std::move(created)) {
  if (!created_ && Universe::current().process().debug()) created_ = HxDebugTraceback::traceback();
}

Closer& Closer::operator=(Closer&& other) noexcept {
  // Swapping hands the old object to other, whose destructor then has it closed.
  std::swap(object_, other.object_);
  std::swap(label_, other.label_);
  std::swap(created_, other.created_);
  return *this;
}

Closer::~Closer() {
  // With unlessRevived false, the object closes even if others still refer to it.
  if (object_ && !object_->hasBeenOrWillBeClosed())
    CloseQueue::current().drop({std::move(object_), label_, std::move(created_), false});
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
void _debug_setEnqueueHook(CloseQueue::Hook hook) {
  CloseQueue::current().enqueueHook = std::move(hook);
}

}  // namespace HxCloseSupport

}  // namespace talvo
