#pragma once

// Limbo, for code that makes objects before it is known who will own them: where objects are that
// somebody has made and nobody has claimed yet. Whoever takes one over removes it; what is left
// when its pool is processed goes to its handler, which may close it.
//
// The thread's pool is processed at the next later step. A scope opened with `withPoolDo` has a
// pool of its own, which is processed at its end; only what the scope gives back as its result
// moves out to the pool around it.

#include "core/Call.h"
#include "core/HxDebugTraceback.h"

namespace talvo::HxLimbo {

/// `hasEnded` is false when the scope failed; in debug mode the traceback tells where the object
/// was added. What a handler throws stops nobody else's.
using Handler =
    std::function<void(const Ref<Object>& object, bool hasEnded, const Traceback& added)>;

/// The object lives while it is in limbo. Adding it twice changes nothing and is told on the
/// console. Null is ignored, here and below.
void addToLimbo(const Ref<Object>& object, Handler handler);
void removeFromLimbo(const Object* object);

/// Hands over what is in the innermost pool, now.
void processCurrentLimboPool(bool hasEnded);
/// The same for the thread's pool; false, and nothing happens, when that isn't the innermost one.
bool processLimboPoolIfRoot();

/// Calls `fn` in a scope. Gives what it gives, or throws what it throws.
Values runInPool(const std::function<Values()>& fn);
template <Callback F>
Values withPoolDo(F fn, const Values& arguments = {}) {
  return runInPool([&] { return callForValues(fn, arguments); });
}

}  // namespace talvo::HxLimbo
