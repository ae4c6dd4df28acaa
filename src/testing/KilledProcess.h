#pragma once

#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdint>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

namespace talvo {

/// Runs a function in a separate process, which can send numbers to this one. The destructor kills
/// the process. Only use this in a process that has no other threads.
class KilledProcess {
 public:
  using Send = std::function<void(int64_t number)>;
  explicit KilledProcess(const std::function<void(const Send& send)>& work) {
    int ends[2];
    if (pipe(ends) != 0) abort();
    process_ = fork();
    if (process_ == 0) {
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      work([&](int64_t number) {
        if (write(ends[1], &number, sizeof number) < 0) _exit(1);
      });
      _exit(1);
    }
    close(ends[1]);
    end_ = ends[0];
  }
  KilledProcess(KilledProcess&& other) noexcept
      : process_(std::exchange(other.process_, -1)), end_(std::exchange(other.end_, -1)) {}
  ~KilledProcess() {
    kill();
    if (end_ >= 0) close(end_);
  }

  /// Waits for the next number. Returns std::nullopt if the process has ended and sent no more.
  std::optional<int64_t> receive() {
    int64_t number = 0;
    return read(end_, &number, sizeof number) == sizeof number ? std::optional(number)
                                                               : std::nullopt;
  }
  void kill() {
    if (process_ < 0) return;
    ::kill(process_, SIGKILL);
    waitpid(std::exchange(process_, -1), nullptr, 0);
  }

 private:
  pid_t process_;
  int end_;
};

/// Runs a function that never ends in a separate process, and kills the process after it has sent
/// `count` numbers. Returns all numbers that it has sent.
inline std::vector<int64_t> receiveUntilKilled(
    size_t count, const std::function<void(const KilledProcess::Send& send)>& work) {
  KilledProcess process(work);
  std::vector<int64_t> received;
  while (auto number = process.receive()) {
    received.push_back(*number);
    if (received.size() == count) process.kill();
  }
  return received;
}

}  // namespace talvo
