/*
 * Keeps objects without an owner in pools, one for the thread and one for each open scope, and
 * passes those still there to their handlers when a pool is processed. New objects go to the
 * innermost pool. A table of positions, shared by the pools, finds an object's entry, so an object
 * is in one pool at most; insert and extract change pool and table together. The thread's pool is
 * made when an object is added while no pool is open, and making it schedules the deferred work
 * that empties it.
 */
#include "extras/HxLimbo.h"

#include <map>
#include <unordered_map>

#include "core/HxIdle.h"
#include "core/Universe.h"

namespace talvo::HxLimbo {

namespace {

struct Entry {
  Ref<Object> object;
  Handler handler;
  Traceback added;
};

using Pool = std::map<uint64_t, Entry>;  // in the order in which they were added

struct Position {
  Pool* pool;
  uint64_t number;
};

class Limbo final : public ModuleState {
 public:
  static Limbo& current() { return Universe::current().state<Limbo>(); }

  // A second add changes nothing: the object keeps its first handler and its place.
  void add(Entry entry) {
    auto known = positions_.find(entry.object.get());
    if (known != positions_.end()) {
      const Traceback& added = known->second.pool->at(known->second.number).added;
      print("Tried to add an object (" + entry.object->toText() +
            ") to limbo that was already added at " +
            (added ? added.toText() : "(no traceback recorded)"));
    } else {
      insert(std::move(entry));
    }
  }

  void remove(const Object* object) {
    if (auto found = positions_.find(object); found != positions_.end()) extract(found->second);
  }

  void processCurrent(bool hasEnded) {
    if (!innermost_) return;
    // Replaces the pool before its handlers run, so what they add goes to another one. The
    // thread's pool gives way to null, to be made anew when needed; a scope gets an empty pool,
    // since it may go on adding objects.
    std::shared_ptr<Pool> pool =
        std::exchange(innermost_, isRootInnermost() ? nullptr : std::make_shared<Pool>());
    if (pool == root_) root_ = nullptr;
    process(*pool, hasEnded);
  }

  bool processIfRoot() {
    // Nothing has to wait, so deferred work needn't be repeated. It also ends here if the thread's
    // pool was processed by hand before.
    if (!root_) {
      if (innermost_) print("Current limbo pool exists but root pool is nil");
      return true;
    }
    if (!isRootInnermost()) return false;
    processCurrent(true);
    return true;
  }

  Values runInPool(const std::function<Values()>& fn) {
    std::shared_ptr<Pool> around = std::exchange(innermost_, std::make_shared<Pool>());
    auto leavePool = [&] { return std::exchange(innermost_, std::move(around)); };
    try {
      Values results = fn();
      std::shared_ptr<Pool> pool = leavePool();
      // Moves out the returned objects that are still in this pool. One that is returned twice
      // moves once, since its position then names the pool around.
      for (const Value& result : results) {
        auto found = result.isObject() ? positions_.find(result.object()) : positions_.end();
        if (found != positions_.end() && found->second.pool == pool.get())
          insert(extract(found->second));
      }
      process(*pool, true);
      return results;
    } catch (...) {
      // Leaves the scope's pool first, so that what the handlers add goes to the pool around it.
      process(*leavePool(), false);
      throw;
    }
  }

  void releaseObjects() override {
    positions_.clear();
    root_ = innermost_ = nullptr;
  }

 private:
  bool isRootInnermost() const { return root_ && innermost_ == root_; }

  void insert(Entry entry) {
    if (!innermost_) {
      root_ = innermost_ = std::make_shared<Pool>();
      processLater();
    }
    // An object that moves gets a new number, so it comes last in the pool that receives it: with
    // 1 outside and 2 in the scope, 2 becomes 3.
    positions_[entry.object.get()] = {innermost_.get(), ++lastNumber_};
    innermost_->emplace(lastNumber_, std::move(entry));
  }

  Entry extract(Position position) {
    Entry entry = std::move(position.pool->extract(position.number).mapped());
    positions_.erase(entry.object.get());
    return entry;
  }

  void process(Pool& pool, bool hasEnded) {
    // Starts from the front each time, since a handler may remove other objects from this pool. An
    // entry is taken out before its handler is called, so the handler may add the same object
    // again.
    while (!pool.empty()) {
      Entry entry = extract({&pool, pool.begin()->first});
      Universe::guarded("HxLimbo", [&] { entry.handler(entry.object, hasEnded, entry.added); });
    }
  }

  static void processLater() {
    HxIdle::doLater([] {
      // False means that a scope is open, so the work is put off once more.
      if (current().processIfRoot()) return;
      print("Called at later time to process the limbo pool but it isn't the root pool.");
      processLater();
    });
  }

  static void print(std::string_view line) { Universe::current().process().print(line); }

  std::shared_ptr<Pool> root_;  // the thread's own pool; null while it isn't needed
  std::shared_ptr<Pool> innermost_;
  std::unordered_map<const Object*, Position> positions_;
  uint64_t lastNumber_ = 0;
};

}  // namespace

void addToLimbo(const Ref<Object>& object, Handler handler) {
  if (!object) return;
  // Without debug mode the traceback stays empty, and the message about a second add says that
  // none was recorded.
  bool debug = Universe::current().process().debug();
  Limbo::current().add(
      {object, std::move(handler), debug ? HxDebugTraceback::traceback() : Traceback()});
}

void removeFromLimbo(const Object* object) { Limbo::current().remove(object); }

void processCurrentLimboPool(bool hasEnded) { Limbo::current().processCurrent(hasEnded); }

bool processLimboPoolIfRoot() { return Limbo::current().processIfRoot(); }

Values runInPool(const std::function<Values()>& fn) { return Limbo::current().runInPool(fn); }

}  // namespace talvo::HxLimbo
