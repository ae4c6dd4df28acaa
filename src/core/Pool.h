#pragma once

// Memory of small things that come and go by the thousand. Each universe keeps the blocks that its
// objects gave back, by size, so that making an object seldom costs a call of the system's
// allocator. Sanitizers see every block: they get no pool.

#include <cstddef>

namespace talvo::Pool {

void* allocate(size_t size);
void release(void* memory, size_t size) noexcept;

}  // namespace talvo::Pool
