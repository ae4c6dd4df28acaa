#pragma once

// The close protocol, which every long-lived object follows. A `Closeable` can have close targets
// (other objects, held weakly) and close actions (callbacks). Closing the object closes its targets
// and runs its actions. Closing twice has no effect, and an error while closing one object doesn't
// stop the others from closing.
//
// All targets go through one queue per thread, so long chains of targets cause no deep recursion.
// If `close` is called on an object, its targets close before its own `onClose` runs. If the object
// closes while the queue is being run, for example because it is a target, its own `onClose` runs
// first.
//
// In debug mode the console reports misuse, errors while closing, and objects that were dropped
// without being closed.

#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

#include "core/HxDebugTraceback.h"
#include "core/Ref.h"

namespace talvo {

class Closeable;

namespace HxCloseSupport {

/// Returns true for null, and for an object that has closed or is waiting in the close queue.
/// Returns false for an object that ignores closing (see Closeable::bounceClosure).
bool hasBeenOrWillBeClosed(const Closeable* object) noexcept;
/// Adds an object or an action to the thread's close queue. It isn't closed or run before the queue
/// is run, for example by `runCloseQueue`.
void enqueueTargetForClose(Ref<Closeable> object);
void enqueueTargetForClose(std::function<void()> action);
/// Closes the objects and runs the actions in the thread's close queue, until it is empty. Does
/// nothing if the queue is already being run.
void runCloseQueue();
/// Returns whether the thread's close queue is being run.
bool isProcessingCloseNetwork();
/// Closes the object when its thread ends, if the object still exists then. Doesn't keep it alive.
void mustCloseAtThreadTermination(Closeable* object);
/// Closes the objects that were dropped without being closed. Returns false if there were none.
/// Each idle step does this too.
bool processGCQueue();
/// For debugging: sets a callback that gets each object that is put on the thread's close queue,
/// and null for each action. An empty function removes the callback.
void _debug_setEnqueueHook(std::function<void(const Closeable* object)> hook);

/// Returns the reference that a map holds under a key, or an empty one. If the object has closed,
/// its entry is removed first. For a cache that doesn't keep its objects alive, see WeakCache.h.
template <class Map>
typename Map::mapped_type fetchCached(Map& cache, const typename Map::key_type& key) {
  auto found = cache.find(key);
  if (found == cache.end()) return {};
  if (!hasBeenOrWillBeClosed(found->second.get())) return found->second;
  cache.erase(found);
  return {};
}

}  // namespace HxCloseSupport

/// Base of all objects that follow the close protocol.
class Closeable : public Object {
 public:
  void close();

  /// Makes `target` close when this object closes. Does nothing if `target` is null or has closed.
  /// Raises an Error if this object has already closed, or if it already has this target and
  /// `repeat` is false.
  void addCloseTarget(Closeable* target, bool repeat = false);
  template <class T>
  void addCloseTarget(const Ref<T>& target, bool repeat = false) {
    addCloseTarget(target.get(), repeat);
  }
  void removeCloseTarget(Closeable* target);
  /// Makes this object a close target of `source`; see `addCloseTarget`. Raises an Error if
  /// `source` is null.
  void addAsCloseTargetOf(Closeable* source);
  /// Runs the action once, when this object closes. The action is destroyed unused if the object is
  /// destroyed without being closed. Raises an Error if this object has already closed, or if the
  /// action is empty.
  void addCloseAction(std::function<void()> action);
  /// Keeps `object` alive until this object is destroyed, or until `dropKept` is called with the
  /// returned ticket.
  uint32_t keep(Ref<Closeable> object) { return keep(std::move(object), false); }
  /// Keeps `object` alive as `keep` does, and also closes it when this object closes.
  uint32_t keepAndClose(Ref<Closeable> object) { return keep(std::move(object), true); }
  /// Releases the object that `keep` or `keepAndClose` returned this ticket for.
  void dropKept(uint32_t ticket);
  /// Number of objects that `keep` and `keepAndClose` hold now.
  size_t keptCount() const noexcept { return keptObjects_ ? keptObjects_->count : 0; }
  /// Makes all later calls of `close` do nothing, including those made because this is a close
  /// target.
  void bounceClosure() noexcept { bounced_ = true; }
  /// Returns whether this object has closed or is waiting in the close queue. Always false after
  /// `bounceClosure`.
  bool hasBeenOrWillBeClosed() const noexcept { return mark_ != Mark::open && !bounced_; }

 protected:
  Closeable() = default;
  /// Overridden to release what the class holds. Runs once, when the object closes.
  virtual void onClose() {}
  /// The first step of closing, before the close targets close. For base classes that need a step
  /// of their own, so that derived classes are free to override `onClose`.
  virtual void beginClosing() {}
  /// Called in the constructor of a class whose objects have to be closed. If the last reference
  /// goes while the object is still open, the object is closed at the next idle step, unless it has
  /// been referenced again through a weak reference by then; in debug mode the console reports
  /// that. Any that are still open when their thread ends are closed then.
  void mustClose();
  /// Called in the constructor of a class whose objects are shared and closed by nobody in
  /// particular. An object closes by itself after its last reference has gone, as described at
  /// `mustClose`, but nothing is reported on the console.
  void closeWhenUnused();
  /// Returns whether losing the last reference closes this object at the next idle step (see
  /// `mustClose`) instead of destroying it right away.
  bool outlivesItsReferences() const noexcept { return mustClose_ && mark_ == Mark::open; }
  /// Releases the close targets, close actions and kept objects without closing or running them.
  /// For an object that is discarded without being closed.
  void releaseWithoutClosing() noexcept;
  void unreferenced() noexcept override;

 private:
  friend class CloseQueue;
  bool closeTargets();
  void closeWhenIdle() noexcept;
  friend void HxCloseSupport::mustCloseAtThreadTermination(Closeable* object);
  enum class Mark : uint8_t { open, queued, closed };
  struct KeptObjects {
    struct Slot {
      Ref<Closeable> object;
      bool closesIt;
      uint32_t nextFree;
    };
    std::vector<Slot> slots;  // a ticket is an index in this list
    uint32_t firstFree = 0;
    uint32_t count = 0;
  };
  class Targets {
   public:
    /// Adds a target. Returns false if it was there already.
    bool add(Weak<Closeable> target);
    void remove(const Weak<Closeable>& target);
    /// All targets in the order in which they were added. Some of them may no longer exist.
    const std::vector<Weak<Closeable>>& all() const noexcept { return all_; }

   private:
    static constexpr size_t kMany = 16;
    size_t find(const Weak<Closeable>& target) const;
    void tidy();

    std::vector<Weak<Closeable>> all_;
    size_t tidiesAt_ = kMany;  // with this many targets, remove those that no longer exist
    std::unordered_map<const void*, size_t> indexes_;  // indexes in `all_`, if many
  };
  struct CloseWork {
    Targets targets;
    std::vector<std::function<void()>> actions;
    Traceback created;
  };
  CloseWork& closeWork();
  uint32_t keep(Ref<Closeable> object, bool closesIt);

  Mark mark_ = Mark::open;
  bool bounced_ = false;
  bool mustClose_ = false;
  bool closesWithThread_ = false;
  std::unique_ptr<CloseWork> closeWork_;
  std::unique_ptr<KeptObjects> keptObjects_;
};

/// Closes its object when the Closer is destroyed (at the next idle step), or immediately when
/// `close` is called. In debug mode the console reports objects closed by the destructor, with the
/// label (a string literal) and the place where the Closer was created.
class Closer {
 public:
  Closer() = default;
  explicit Closer(Ref<Closeable> object, const char* label = "", Traceback created = {});
  Closer(Closer&&) noexcept = default;
  Closer& operator=(Closer&& other) noexcept;
  ~Closer();
  void close();
  /// Releases the object without closing it.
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
