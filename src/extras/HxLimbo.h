#pragma once

// Limbo holds objects that have been created, but don't have an owner yet. Whoever becomes the
// owner removes the object from limbo. If nobody does until its pool is processed, the object is
// passed to its handler, which may close it.
//
// The thread's own pool is processed by deferred work (HxIdle::doLater). A scope that `withPoolDo`
// opens has its own pool, which is processed at the end of the scope. Objects that the scope
// returns move to the pool around it.

#include "core/Call.h"
#include "core/HxDebugTraceback.h"

namespace talvo::HxLimbo {

/// Called with an object that nobody has removed from limbo. `hasEnded` is false if its scope has
/// failed. In debug mode, `added` says where the object was added. If a handler throws, the others
/// are still called.
using Handler =
    std::function<void(const Ref<Object>& object, bool hasEnded, const Traceback& added)>;

/// Adds an object to the innermost pool, which keeps it alive. If the object is in limbo already,
/// this only prints a message on the console. Null is ignored.
void addToLimbo(const Ref<Object>& object, Handler handler);
void removeFromLimbo(const Object* object);

/// Processes the innermost pool now: passes its objects to their handlers, with this `hasEnded`.
void processCurrentLimboPool(bool hasEnded);
/// Passes the objects in the thread's own pool to their handlers. If they have to wait because a
/// scope of `withPoolDo` is open, does nothing and returns false.
bool processLimboPoolIfRoot();

/// Calls `fn` in a scope with its own pool. Returns what `fn` returns, or throws what it throws.
Values runInPool(const std::function<Values()>& fn);
template <Callback F>
Values withPoolDo(F fn, const Values& arguments = {}) {
  return runInPool([&] { return callForValues(fn, arguments); });
}

}  // namespace talvo::HxLimbo
