#include "core/Ref.h"

#include "core/Universe.h"

namespace talvo {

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
  constexpr unsigned kDeepest = 64;
  forgetWeakly();
  if (!Universe::exists()) {
    delete this;
    return;
  }
  Universe& universe = Universe::current();
  if (universe.teardownDepth_ < kDeepest) {
    ++universe.teardownDepth_;
    delete this;
    --universe.teardownDepth_;
    return;
  }
  // As deep as we go: whatever dies further down waits for the loop that the first of them runs.
  universe.teardownQueue_.push_back(this);
  if (universe.teardownDepth_ > kDeepest) return;
  ++universe.teardownDepth_;
  while (!universe.teardownQueue_.empty()) {
    Object* object = universe.teardownQueue_.back();
    universe.teardownQueue_.pop_back();
    delete object;
  }
  --universe.teardownDepth_;
}

}  // namespace talvo
