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
  object->references_ = 1;  // or else who holds it for a moment, while it goes, would end it again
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

/// As deep as we go: whatever dies further down waits for the loop that the first of them runs.
void Counted::takeDownInTurn(Universe& universe, Counted* object) noexcept {
  universe.teardownQueue_.push_back(object);
  if (universe.teardownDepth_ > kDeepest) return;
  ++universe.teardownDepth_;
  while (!universe.teardownQueue_.empty()) {
    Counted* next = universe.teardownQueue_.back();
    universe.teardownQueue_.pop_back();
    if (next->references_ > 1) {  // somebody took it while it waited
      --next->references_;
      continue;
    }
    const size_t waiting = universe.teardownQueue_.size();
    delete next;
    // What it let go of first goes first, as it would further up.
    std::reverse(universe.teardownQueue_.begin() + waiting, universe.teardownQueue_.end());
  }
  --universe.teardownDepth_;
}

}  // namespace talvo
