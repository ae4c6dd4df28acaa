#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdint>
#include <functional>
#include <vector>

namespace talvo {

/// Runs work that never ends in a process of its own, which is killed once it has told so many
/// numbers. Gives all that it told.
inline std::vector<int64_t> toldUntilKilled(
    size_t count, const std::function<void(const std::function<void(int64_t)>& tell)>& work) {
  int ends[2];
  if (pipe(ends) != 0) abort();
  pid_t process = fork();
  if (process == 0) {
    work([&](int64_t number) {
      if (write(ends[1], &number, sizeof number) < 0) _exit(1);
    });
    _exit(1);
  }
  close(ends[1]);
  std::vector<int64_t> told;
  int64_t number = 0;
  while (read(ends[0], &number, sizeof number) == sizeof number) {
    told.push_back(number);
    if (told.size() == count) kill(process, SIGKILL);
  }
  waitpid(process, nullptr, 0);
  close(ends[0]);
  return told;
}

}  // namespace talvo
