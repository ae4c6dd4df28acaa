#include "core/Pool.h"

#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>
#include <new>
#include <utility>

#include "core/Universe.h"

namespace talvo {

/// A piece of memory that is divided into blocks of one size, unless it is empty.
struct alignas(64) Pool::Slab {
  void link(Slab*& first) noexcept {
    next = std::exchange(first, this);
    if (next) next->link_ = &next;
    link_ = &first;
  }
  void unlink() noexcept {
    if (next) next->link_ = link_;
    *std::exchange(link_, nullptr) = next;
  }
  bool isLinked() const noexcept { return link_; }

  FreeBlock* free;   // list of freed blocks
  std::byte* fresh;  // start of the part that was never used
  std::byte* end;
  Slab* next;
  uint32_t used;  // number of blocks in use
  uint32_t size;  // size of a block
  bool holdsMemory;

 private:
  Slab** link_;  // points to the pointer to this slab; null for a full one, which is in no list
};

/// The address of a chunk is a multiple of its size, so the slab of a block can be computed from
/// the block's address.
struct Pool::Chunk {
  static constexpr size_t kSize = 2 << 20;  // the size of a large page, on systems that have them
  static constexpr size_t kSlabs = kSize / kSlab;
  static constexpr size_t kFirst = 1 + kSlabs * sizeof(Slab) / kSlab;  // after this record

  static Chunk* make(Pool* pool, Chunk* next) {
    void* memory = std::aligned_alloc(kSize, kSize);
    if (!memory) throw std::bad_alloc();
#ifdef MADV_HUGEPAGE
    // A pool that needs a second chunk gets large pages, which the system provides much faster.
    if (next) madvise(memory, kSize, MADV_HUGEPAGE);
#endif
    return new (memory) Chunk{pool, next, 0, {}};
  }
  static Chunk* of(void* block) noexcept {
    return reinterpret_cast<Chunk*>(reinterpret_cast<uintptr_t>(block) & ~(kSize - 1));
  }
  std::byte* beginOf(size_t slab) noexcept {
    return reinterpret_cast<std::byte*>(this) + slab * kSlab;
  }
  Slab& slabOf(void* block) noexcept {
    return slabs[static_cast<size_t>(static_cast<std::byte*>(block) - beginOf(0)) / kSlab];
  }
  /// Returns the memory of all empty slabs to the system.
  void returnMemory() noexcept {
    for (size_t i = kFirst, first = kFirst; i <= kSlabs; i++) {
      if (i < kSlabs && std::exchange(slabs[i].holdsMemory, false)) continue;
      if (first < i) madvise(beginOf(first), (i - first) * kSlab, MADV_DONTNEED);
      first = i + 1;
    }
  }

  Pool* pool;  // null once the pool has been destroyed
  Chunk* next;
  size_t used;  // number of slabs in use
  std::array<Slab, kSlabs> slabs;
};

void* Pool::allocate(size_t size) {
  const size_t steps = (size + kStep - 1) / kStep;
  size = steps * kStep;
  Pool* pool = Universe::exists() ? &Universe::current().pool_ : nullptr;
  if (pool) {
    pool->bytesInUse_ += size;
    pool->peakBytesInUse_ = std::max(pool->peakBytesInUse_, pool->bytesInUse_);
  }
  if (!TALVO_HAS_POOL || size > kLargest) return ::operator new(size);
  if (!pool) {
    Chunk* chunk = Chunk::make(nullptr, nullptr);
    chunk->used = chunk->slabs[Chunk::kFirst].used = 1;
    return chunk->beginOf(Chunk::kFirst);
  }
  if (Slab* slab = pool->slabs_[steps]) {
    if (FreeBlock* free = slab->free) {
      slab->free = free->next;
      ++slab->used;
      return free;
    }
    if (static_cast<size_t>(slab->end - slab->fresh) >= size) {
      ++slab->used;
      return std::exchange(slab->fresh, slab->fresh + size);
    }
  }
  return pool->allocateFromNextSlab(size);
}

void* Pool::allocateFromNextSlab(size_t size) {
  Slab*& first = slabs_[size / kStep];
  if (first) first->unlink();  // it is full
  if (!first) {
    if (!empty_) {
      chunks_ = Chunk::make(this, chunks_);
      for (size_t i = Chunk::kSlabs; i-- > Chunk::kFirst;) chunks_->slabs[i].link(empty_);
    }
    Slab* slab = empty_;
    slab->unlink();
    Chunk* chunk = Chunk::of(slab);
    const auto index = static_cast<size_t>(slab - chunk->slabs.data());
    ++chunk->used;
    emptied_ -= std::exchange(slab->holdsMemory, false);
    slab->free = nullptr;
    slab->fresh = chunk->beginOf(index);
    slab->end = slab->fresh + kSlab;
    slab->size = static_cast<uint32_t>(size);
    slab->link(first);
  }
  ++first->used;
  if (FreeBlock* free = first->free) {
    first->free = free->next;
    return free;
  }
  return std::exchange(first->fresh, first->fresh + size);
}

void Pool::release(void* memory, size_t size) noexcept {
  size = (size + kStep - 1) / kStep * kStep;
  if (!TALVO_HAS_POOL || size > kLargest) {
    if (Universe::exists()) Universe::current().pool_.bytesInUse_ -= size;
    return ::operator delete(memory);
  }
  Chunk* chunk = Chunk::of(memory);
  Slab& slab = chunk->slabOf(memory);
  --slab.used;
  if (Pool* pool = chunk->pool) {
    pool->bytesInUse_ -= size;
    slab.free = new (memory) FreeBlock{slab.free};
    if (slab.used == 0 || !slab.isLinked()) [[unlikely]]
      pool->updateLists(&slab);
  } else if (slab.used == 0 && --chunk->used == 0) {
    std::free(chunk);
  }
}

/// Called when the slab has become empty, or has a free block again.
void Pool::updateLists(Slab* slab) noexcept {
  Slab*& first = slabs_[slab->size / kStep];
  if (slab == first) return;  // the next block of this size comes from here, so it stays
  if (!slab->isLinked()) return slab->link(first ? first->next : first);
  slab->unlink();
  slab->link(empty_);
  slab->holdsMemory = true;
  ++emptied_;
  --Chunk::of(slab)->used;
}

void Pool::trim() noexcept {
  emptied_ = 0;
  for (Chunk** link = &chunks_; Chunk* chunk = *link;) {
    chunk->returnMemory();
    if (chunk->used > 0) {
      link = &chunk->next;
      continue;
    }
    for (size_t i = Chunk::kFirst; i < Chunk::kSlabs; i++) chunk->slabs[i].unlink();
    *link = chunk->next;
    std::free(chunk);
  }
}

Pool::~Pool() {
  while (Chunk* chunk = chunks_) {
    chunks_ = chunk->next;
    chunk->pool = nullptr;
    chunk->used =
        std::ranges::count_if(chunk->slabs, [](const Slab& slab) { return slab.used > 0; });
    if (chunk->used == 0) std::free(chunk);
  }
}

}  // namespace talvo
