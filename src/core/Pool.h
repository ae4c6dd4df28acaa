#pragma once

// Memory of small things that come and go by the thousand. Each universe has a pool; what is given
// back waits there for the next thing of its size, so that making an object seldom costs a call of
// the system's allocator. Sanitizers see every block: they get no pool.
//
// A pool takes its memory in chunks, and cuts these into slabs, each of which holds things of one
// size. Once all of them have gone, the slab may serve another size, or goes back to the system at
// the next `trim`. What is still alive when the universe ends keeps its chunk.

#include <algorithm>
#include <array>
#include <cstddef>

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

class Pool {
 public:
  Pool() = default;
  ~Pool();
  Pool(const Pool&) = delete;
  Pool& operator=(const Pool&) = delete;

  /// From the current universe's pool. Without a universe, as on a thread of the platform's, small
  /// things work too but are dear.
  static void* allocate(size_t size);
  static void release(void* memory, size_t size) noexcept;

  size_t bytesInUse() const noexcept { return bytesInUse_; }
  size_t peakBytesInUse() const noexcept { return peakBytesInUse_; }

  /// Whether a good part of the memory has become free since the last `trim`.
  bool isWorthATrim() const noexcept {
    return emptied_ * kSlab > std::max(kWorthATrim, bytesInUse_ / 4);
  }
  /// Returns the memory of empty slabs to the system. Not for every moment: who needs it again has
  /// to wait for the system.
  void trim() noexcept;

 private:
  static constexpr size_t kStep = 16;
  static constexpr size_t kLargest = 512;  // larger things come from the system's allocator
  static constexpr size_t kSlab = 8 << 10;
  static constexpr size_t kWorthATrim = 2 << 20;
  struct Chunk;
  struct Slab;
  struct FreeBlock {
    FreeBlock* next;
  };
  void* allocateFromNextSlab(size_t size);
  void settle(Slab* slab) noexcept;

  // By size, in steps: the slab that is being filled, then others with room.
  std::array<Slab*, kLargest / kStep + 1> slabs_{};
  Slab* empty_ = nullptr;
  size_t emptied_ = 0;  // of the empty ones: those that take memory
  Chunk* chunks_ = nullptr;
  size_t bytesInUse_ = 0;
  size_t peakBytesInUse_ = 0;
};

}  // namespace talvo
