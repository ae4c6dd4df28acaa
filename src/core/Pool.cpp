#include "core/Pool.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <utility>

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

/// What a chunk begins with. Chunks lie at multiples of their size, so that the address of a block
/// leads to its chunk.
struct Pool::Chunk {
  static constexpr size_t kSize = 2 << 20;  // that of a large page, where the system has them

  static Chunk* make(Pool* pool, Chunk* next) {
    void* memory = std::aligned_alloc(kSize, kSize);
    if (!memory) throw std::bad_alloc();
#ifdef MADV_HUGEPAGE
    // Who needs much memory gets it in large pages, which come a good deal faster.
    if (next) madvise(memory, kSize, MADV_HUGEPAGE);
#endif
    return new (memory) Chunk{pool, next, 0};
  }
  static Chunk* of(void* block) noexcept {
    return reinterpret_cast<Chunk*>(reinterpret_cast<uintptr_t>(block) & ~(kSize - 1));
  }
  std::byte* begin() noexcept { return reinterpret_cast<std::byte*>(this) + 2 * kStep; }
  std::byte* end() noexcept { return reinterpret_cast<std::byte*>(this) + kSize; }

  Pool* pool;  // null once that has gone
  Chunk* next;
  size_t blocks;  // that were cut from it; without a pool, those still in use
  size_t free = 0;  // of its blocks, while chunks are being returned
};

void Pool::addChunk() {
  chunks_ = Chunk::make(this, chunks_);
  next_ = chunks_->begin();
  end_ = chunks_->end();
}

void* Pool::allocate(size_t size) {
  size_t steps = (size + kStep - 1) / kStep;
  size = steps * kStep;
  Pool* pool = Universe::exists() ? &Universe::current().pool_ : nullptr;
  if (pool) {
    pool->bytesInUse_ += size;
    pool->recentPeak_ = std::max(pool->recentPeak_, pool->bytesInUse_);
  }
  if (!TALVO_HAS_POOL || size > kLargest) return ::operator new(size);
  if (!pool) {
    Chunk* chunk = Chunk::make(nullptr, nullptr);
    chunk->blocks = 1;
    return chunk->begin();
  }
  if (FreeBlock*& free = pool->free_[steps]) return std::exchange(free, free->next);
  if (static_cast<size_t>(pool->end_ - pool->next_) < size) pool->addChunk();
  ++pool->chunks_->blocks;
  return std::exchange(pool->next_, pool->next_ + size);
}

void Pool::release(void* memory, size_t size) noexcept {
  size_t steps = (size + kStep - 1) / kStep;
  size = steps * kStep;
  if (Universe::exists()) Universe::current().pool_.bytesInUse_ -= size;
  if (!TALVO_HAS_POOL || size > kLargest) return ::operator delete(memory);
  Chunk* chunk = Chunk::of(memory);
  if (chunk->pool) {
    FreeBlock*& free = chunk->pool->free_[steps];
    free = new (memory) FreeBlock{free};
  } else if (--chunk->blocks == 0) {
    std::free(chunk);
  }
}

void Pool::returnEmptyChunks() noexcept {
  peakBytesInUse_ = peakBytesInUse();
  recentPeak_ = bytesInUse_;
  if (!chunks_) return;
  for (FreeBlock* free : free_)
    for (; free; free = free->next) ++Chunk::of(free)->free;
  // Blocks are still being cut from the first one.
  auto isEmpty = [&](const Chunk* chunk) { return chunk != chunks_ && chunk->free == chunk->blocks; };
  for (FreeBlock*& free : free_)
    for (FreeBlock** link = &free; *link;)
      isEmpty(Chunk::of(*link)) ? *link = (*link)->next : *(link = &(*link)->next);
  for (Chunk** link = &chunks_; Chunk* chunk = *link;) {
    if (isEmpty(chunk)) {
      *link = chunk->next;
      std::free(chunk);
    } else {
      chunk->free = 0;
      link = &chunk->next;
    }
  }
}

Pool::~Pool() {
  for (FreeBlock* free : free_)
    for (; free; free = free->next) --Chunk::of(free)->blocks;
  while (Chunk* chunk = chunks_) {
    chunks_ = chunk->next;
    chunk->pool = nullptr;
    if (chunk->blocks == 0) std::free(chunk);
  }
}

}  // namespace talvo
