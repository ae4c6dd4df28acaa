#include "host/Terminal.h"

#include <editline/readline.h>
#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace talvo {

namespace {

sigset_t interruptions() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGTERM);
  return signals;
}

/// The line editor calls back without saying for whom.
struct Reader final : ModuleState {
  std::function<void(char*)> receive;
};

}  // namespace

void Terminal::claimInterruptions() {
  sigset_t signals = interruptions();
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);  // threads that start later block them too
}

Terminal::Terminal(Process& process)
    : wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      signals_([] {
        sigset_t signals = interruptions();
        return signalfd(-1, &signals, SFD_CLOEXEC);
      }()),
      universe_(process, "main", [this] { eventfd_write(wake_, 1); }) {}

Terminal::~Terminal() {
  universe_.end();
  ::close(wake_);
  ::close(signals_);
}

bool Terminal::runUntil(const std::function<bool()>& condition) {
  const Clock& clock = universe_.process().clock();
  while (!condition()) {
    double wait = universe_.nextDue() - clock.monotonic();
    int milliseconds = wait > 1e6 ? -1 : static_cast<int>(std::ceil(std::max(wait, 0.0) * 1000));
    pollfd sources[] = {{wake_, POLLIN, 0}, {signals_, POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
    poll(sources, isReading_ ? 3 : 2, milliseconds);
    if (sources[0].revents) {
      eventfd_t count;
      eventfd_read(wake_, &count);
    }
    if (sources[1].revents) {
      signalfd_siginfo info;
      if (read(signals_, &info, sizeof info) > 0) return false;
    }
    if (isReading_ && sources[2].revents) rl_callback_read_char();
    universe_.round();
  }
  return true;
}

std::optional<std::string> Terminal::readLine() {
  Universe::Entered entered(universe_);
  universe_.state<Reader>().receive = [this](char* line) { receive(line); };
  isReading_ = true;
  rl_callback_handler_install(
      "talvo> ", [](char* line) { Universe::current().state<Reader>().receive(line); });
  bool goesOn = runUntil([this] { return !lines_.empty() || hasEnded_; });
  rl_callback_handler_remove();
  isReading_ = false;
  if (!goesOn || lines_.empty()) {
    std::putchar('\n');
    return std::nullopt;
  }
  std::string line = std::move(lines_.front());
  lines_.pop_front();
  return line;
}

void Terminal::receive(char* line) {
  if (!line) {
    hasEnded_ = true;
    return;
  }
  if (*line) add_history(line);
  lines_.emplace_back(line);
  std::free(line);
}

void Terminal::print(const std::string& line) {
  if (isReading_) std::fputs("\r\033[K", stdout);
  std::fputs((line + "\n").c_str(), stdout);
  std::fflush(stdout);
  if (isReading_) rl_forced_update_display();
}

}  // namespace talvo
