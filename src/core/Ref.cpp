#include "core/Ref.h"

#include <algorithm>

#include "core/Universe.h"

namespace talvo {

#ifndef NDEBUG
Counted::Home::Home() noexcept : thread(&Universe::current_), universe(Universe::current_) {}

void Counted::checkThread() const noexcept {
  const Home here;
  if (here.thread == home_.thread &&
      (here.universe == home_.universe || !here.universe || !home_.universe))
    return;
  auto* object = dynamic_cast<const Object*>(this);
  Universe::failAt("A reference to " + (object ? std::string(object->className()) : "a value") +
                   " is used outside its thread");
}
#endif

Object::Object() noexcept : previous_(nullptr) {
  Universe& universe = Universe::current();
  next_ = universe.alive_;
  if (next_) next_->previous_ = this;
  universe.alive_ = this;
}

Object::~Object() {
  forgetWeakly();
  if (next_) next_->previous_ = previous_;
  if (previous_) {
    previous_->next_ = next_;
  } else if (Universe::exists() && Universe::current().alive_ == this) {
    Universe::current().alive_ = next_;
  }
}

void Object::forgetWeakly() noexcept {
  if (!weak_) return;
  weak_->object = nullptr;
  if (--weak_->holders == 0) delete weak_;
  weak_ = nullptr;
}

WeakCell* Object::weakCell() const {
  if (!weak_) weak_ = new WeakCell{const_cast<Object*>(this), 1};
  return weak_;
}

void Object::destroy() noexcept {
  forgetWeakly();
  takeDown(this);
}

constexpr unsigned kDeepest = 64;

void Counted::takeDown(Counted* object) noexcept {
  object->references_ = 1;  // a reference taken during the destruction must not start another
  if (!Universe::exists()) {
    delete object;
  } else if (Universe& universe = Universe::current(); universe.teardownDepth_ < kDeepest) {
    ++universe.teardownDepth_;
    delete object;
    --universe.teardownDepth_;
  } else {
    takeDownInTurn(universe, object);
  }
}

/// Called when objects are nested so deeply that deleting them recursively could overflow the
/// stack. The first call runs a loop, and the calls inside it only add their object to the queue.
void Counted::takeDownInTurn(Universe& universe, Counted* object) noexcept {
  universe.teardownQueue_.push_back(object);
  if (universe.teardownDepth_ > kDeepest) return;
  ++universe.teardownDepth_;
  while (!universe.teardownQueue_.empty()) {
    Counted* next = universe.teardownQueue_.back();
    universe.teardownQueue_.pop_back();
    if (next->references_ > 1) {  // a reference was taken while it waited
      --next->references_;
      continue;
    }
    const size_t waiting = universe.teardownQueue_.size();
    delete next;
    // Delete objects in the order in which they were released, as at lower depths.
    std::reverse(universe.teardownQueue_.begin() + waiting, universe.teardownQueue_.end());
  }
  --universe.teardownDepth_;
}

}  // namespace talvo
