#pragma once

// The close protocol, which every long-lived object follows. A `Closeable` can have close targets
// (other objects, known weakly) and close actions; they are closed together with it. Closing is
// idempotent, and a failing close stops nobody else's.
//
// An object closed from outside has its targets closed before its own `onClose` runs; one that is
// closed as somebody's target runs its own first. Whole networks are closed through one queue of
// the thread, never by recursion.
//
// In debug mode the console tells of misuse, of failing closes, and of what was dropped unclosed.

#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

#include "core/HxDebugTraceback.h"
#include "core/Ref.h"

namespace talvo {

class Closeable;

namespace HxCloseSupport {

/// True for null, and for an object that is closed or waits to be; false for one whose closing was
/// bounced.
bool hasBeenOrWillBeClosed(const Closeable* object) noexcept;
/// Puts an object or an action on the thread's close queue without running it.
void enqueueTargetForClose(Ref<Closeable> object);
void enqueueTargetForClose(std::function<void()> action);
void runCloseQueue();
bool isProcessingCloseNetwork();
/// Closes the object when its thread ends, if it lives that long.
void mustCloseAtThreadTermination(Closeable* object);
/// Closes what was dropped unclosed since the last idle step; false if there was nothing.
bool processGCQueue();
/// For whoever looks into what closes what: called with each object that is put on the thread's
/// close queue, and with null for an action. Without a function it ends.
void _debug_setEnqueueHook(std::function<void(const Closeable* object)> hook);

/// The entry of a map from keys to references, unless the object has closed: then the entry goes.
/// A cache that doesn't keep its objects alive is a WeakCache.
template <class Map>
typename Map::mapped_type fetchCached(Map& cache, const typename Map::key_type& key) {
  auto found = cache.find(key);
  if (found == cache.end()) return {};
  if (!hasBeenOrWillBeClosed(found->second.get())) return found->second;
  cache.erase(found);
  return {};
}

}  // namespace HxCloseSupport

class Closeable : public Object {
 public:
  void close();

  /// The target closes when this closes. An absent target, or one that has closed, is ignored.
  /// Raises an Error when this has already closed, or has this target already and `repeat` isn't
  /// set.
  void addCloseTarget(Closeable* target, bool repeat = false);
  template <class T>
  void addCloseTarget(const Ref<T>& target, bool repeat = false) {
    addCloseTarget(target.get(), repeat);
  }
  void removeCloseTarget(Closeable* target);
  void addAsCloseTargetOf(Closeable* source);
  /// Runs once, when this closes; lives as long as this does.
  void addCloseAction(std::function<void()> action);
  /// Holds an object until `dropKept` with the ticket that this gives, or until this is destroyed.
  uint32_t keep(Ref<Closeable> object) { return keep(std::move(object), false); }
  /// The same, and closes the object when this closes.
  uint32_t keepAndClose(Ref<Closeable> object) { return keep(std::move(object), true); }
  void dropKept(uint32_t ticket);
  /// How many objects are kept.
  size_t keptCount() const noexcept { return keepsakes_ ? keepsakes_->count : 0; }
  /// From now on `close` does nothing, from wherever it comes.
  void bounceClosure() noexcept { bounced_ = true; }
  bool hasBeenOrWillBeClosed() const noexcept { return mark_ != Mark::open && !bounced_; }

 protected:
  Closeable() = default;
  /// What closing means for this class. Runs once.
  virtual void onClose() {}
  /// The first step of closing, before the close targets. For base classes, so that `onClose` stays
  /// free for those that derive from them.
  virtual void beginClosing() {}
  /// For constructors: when the last reference goes and nobody has closed the object, it is closed
  /// at the next idle step, unless a weak reference has revived it by then; at the latest it is
  /// closed when its thread ends. In debug mode the console tells of each.
  void mustClose();
  /// The same for an object that many share: nobody else closes it, so the console tells nothing.
  void closeWhenUnused();
  /// Whether the object will be kept to be closed when its last reference goes.
  bool outlivesItsReferences() const noexcept { return mustClose_ && mark_ == Mark::open; }
  /// For an object that goes unclosed: lets go of its targets, actions and what it keeps; none is
  /// closed or run.
  void forgetCompanions() noexcept;
  void unreferenced() noexcept override;

 private:
  friend class CloseQueue;
  bool willClose();
  void closeWhenIdle() noexcept;
  friend void HxCloseSupport::mustCloseAtThreadTermination(Closeable* object);
  enum class Mark : uint8_t { open, queued, closed };
  struct Keepsakes {
    struct Place {
      Ref<Closeable> object;
      bool closesIt;
      uint32_t nextFree;
    };
    std::vector<Place> places;  // a ticket is the number of a place
    uint32_t firstFree = 0;
    uint32_t count = 0;
  };
  class Targets {
   public:
    /// False if it is there already.
    bool add(Weak<Closeable> target);
    void remove(const Weak<Closeable>& target);
    /// In the order of adding; some may have gone.
    const std::vector<Weak<Closeable>>& all() const noexcept { return all_; }

   private:
    static constexpr size_t kMany = 16;
    size_t find(const Weak<Closeable>& target) const;
    void tidy();

    std::vector<Weak<Closeable>> all_;
    size_t tidiesAt_ = kMany;  // so many are a reason to look for those that went unclosed
    std::unordered_map<const void*, size_t> places_;  // by identity, if they are many
  };
  struct Companions {
    Targets targets;
    std::vector<std::function<void()>> actions;
    Traceback created;
  };
  Companions& companions();
  uint32_t keep(Ref<Closeable> object, bool closesIt);

  Mark mark_ = Mark::open;
  bool bounced_ = false;
  bool mustClose_ = false;
  bool closesWithThread_ = false;
  std::unique_ptr<Companions> companions_;
  std::unique_ptr<Keepsakes> keepsakes_;
};

/// Closes its object when it is itself dropped: at the next idle step, or at once through `close`.
/// What it is for (a literal) and where it was made show on the console in debug mode.
class Closer {
 public:
  Closer() = default;
  explicit Closer(Ref<Closeable> object, const char* label = "", Traceback created = {});
  Closer(Closer&&) noexcept = default;
  Closer& operator=(Closer&& other) noexcept;
  ~Closer();
  void close();
  /// Lets go without closing.
  void release() noexcept { object_ = nullptr; }

 private:
  Ref<Closeable> object_;
  const char* label_ = "";
  Traceback created_;
};

inline bool HxCloseSupport::hasBeenOrWillBeClosed(const Closeable* object) noexcept {
  return !object || object->hasBeenOrWillBeClosed();
}

}  // namespace talvo
