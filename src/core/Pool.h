#pragma once

// Allocates memory for small objects, which are created and destroyed by the thousand. Each
// universe has a pool. It reuses freed memory for the next object of the same size, so the system's
// allocator is seldom called. Builds with sanitizers use no pool, so that the sanitizer sees every
// allocation.
//
// A pool gets its memory from the system in chunks. It divides each chunk into slabs, and each slab
// into blocks of one size. An empty slab can be reused for another size, and the next `trim`
// returns its memory to the system. Objects may outlive the universe; the chunks that contain them
// are freed with the last of them.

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

  /// Allocates from the current universe's pool. Also works on threads without a universe, but
  /// wastes much memory there.
  static void* allocate(size_t size);
  static void release(void* memory, size_t size) noexcept;

  size_t bytesInUse() const noexcept { return bytesInUse_; }
  size_t peakBytesInUse() const noexcept { return peakBytesInUse_; }

  /// Returns whether enough memory has become free since the last `trim` to make another one
  /// worthwhile.
  bool isWorthATrim() const noexcept {
    return emptied_ * kSlab > std::max(kWorthATrim, bytesInUse_ / 4);
  }
  /// Returns the memory of empty slabs to the system. Don't call it too often: using that memory
  /// again is slow.
  void trim() noexcept;

 private:
  static constexpr size_t kStep = 16;
  static constexpr size_t kLargest = 512;  // larger objects come from the system's allocator
  static constexpr size_t kSlab = 8 << 10;
  static constexpr size_t kWorthATrim = 2 << 20;
  struct Chunk;
  struct Slab;
  struct FreeBlock {
    FreeBlock* next;
  };
  void* allocateFromNextSlab(size_t size);
  void updateLists(Slab* slab) noexcept;

  // For each block size, the slab that is being filled, followed by others with free blocks.
  std::array<Slab*, kLargest / kStep + 1> slabs_{};
  Slab* empty_ = nullptr;
  size_t emptied_ = 0;  // how many of the empty slabs still hold memory
  Chunk* chunks_ = nullptr;
  size_t bytesInUse_ = 0;
  size_t peakBytesInUse_ = 0;
};

}  // namespace talvo
