#pragma once

// Memory of small things that come and go by the thousand. Each universe has a pool; what is given
// back waits there for the next thing of its size, so that making an object seldom costs a call of
// the system's allocator. Sanitizers see every block: they get no pool.
//
// A pool takes its memory in chunks and returns them when its universe has ended. A chunk in which
// something is still alive then stays until that has gone too.

#include <algorithm>
#include <array>
#include <cstddef>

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
  size_t peakBytesInUse() const noexcept { return std::max(peakBytesInUse_, recentPeak_); }

  /// Returns the chunks that are empty when much less is in use than not long ago. For quiet
  /// moments: then it walks over all that is free, and otherwise it costs a comparison.
  void trim() noexcept {
    if (recentPeak_ > kWorthATrim && bytesInUse_ < recentPeak_ / 2) returnEmptyChunks();
  }

 private:
  static constexpr size_t kStep = 16;
  static constexpr size_t kLargest = 512;  // larger things come from the system's allocator
  struct Chunk;
  struct FreeBlock {
    FreeBlock* next;
  };
  static constexpr size_t kWorthATrim = 4 << 20;
  void addChunk();
  void returnEmptyChunks() noexcept;

  std::array<FreeBlock*, kLargest / kStep + 1> free_{};  // by size, in steps
  Chunk* chunks_ = nullptr;
  std::byte* next_ = nullptr;  // where the first chunk hasn't been used yet
  std::byte* end_ = nullptr;
  size_t bytesInUse_ = 0;
  size_t recentPeak_ = 0;      // since the last trim
  size_t peakBytesInUse_ = 0;  // before that
};

}  // namespace talvo
