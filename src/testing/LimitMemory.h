#pragma once

#include <sys/resource.h>
#include <unistd.h>

#include <fstream>

#include "core/Pool.h"

/// Whether a test can use `limitMemory`. Sanitizers end the program when memory runs out.
#define TALVO_CAN_LIMIT_MEMORY TALVO_HAS_POOL

namespace talvo {

/// Lets the process have only this many bytes more than it has now. Call it in the child process of
/// a death test.
inline void limitMemory(size_t more) {
  size_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  const rlim_t most = pages * static_cast<size_t>(sysconf(_SC_PAGESIZE)) + more;
  const rlimit limit{most, most};
  setrlimit(RLIMIT_AS, &limit);
}

}  // namespace talvo
