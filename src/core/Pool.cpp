#include "core/Pool.h"

#include <algorithm>
#include <new>

#include "core/Universe.h"

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#define TALVO_HAS_POOL 0
#elif defined(__has_feature)
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
#define TALVO_HAS_POOL 0
#endif
#endif
#ifndef TALVO_HAS_POOL
#define TALVO_HAS_POOL 1
#endif

namespace talvo {

namespace {

constexpr size_t kStep = 16;

constexpr size_t classOf(size_t size) { return (size + kStep - 1) / kStep; }

}  // namespace

void* Pool::allocate(size_t size) {
  size_t number = classOf(size);
  if (Universe::exists()) {
    Universe& universe = Universe::current();
    universe.bytesInUse_ += number * kStep;
    universe.peakBytesInUse_ = std::max(universe.peakBytesInUse_, universe.bytesInUse_);
    if (TALVO_HAS_POOL && number < universe.freeBlocks_.size()) {
      auto& free = universe.freeBlocks_[number];
      if (free) return std::exchange(free, free->next);
    }
  }
  return ::operator new(number* kStep);
}

void Pool::release(void* memory, size_t size) noexcept {
  size_t number = classOf(size);
  if (Universe::exists()) {
    Universe& universe = Universe::current();
    universe.bytesInUse_ -= number * kStep;
    if (TALVO_HAS_POOL && number < universe.freeBlocks_.size()) {
      auto& free = universe.freeBlocks_[number];
      free = new (memory) Universe::FreeBlock{free};
      return;
    }
  }
  ::operator delete(memory);
}

}  // namespace talvo
