// Reads the stack of another thread, even if that thread hangs. A signal interrupts the thread, and
// the signal handler records the stack.

#include <pthread.h>
#include <semaphore.h>
#include <signal.h>

#include <cerrno>
#include <ctime>

#include "core/HxDebugTraceback.h"
#include "platform/linux/LinuxThreads.h"

namespace talvo {

namespace {

constexpr int kSignal = SIGURG;  // unused by other code, and ignored by default
constexpr time_t kPatience = 1;  // seconds

/// What other threads need to ask for a thread's stack.
struct Asked {
  Asked() { sem_init(&answered, 0, 0); }
  ~Asked() { sem_destroy(&answered); }

  const pthread_t thread = pthread_self();
  std::mutex mutex;  // allows one request at a time
  bool isAlive = true;
  bool owesAnswer = false;
  sem_t answered;
  const void* addresses[100];
  size_t count = 0;
};

/// The signal handler. It may only call functions that are safe in signal handlers.
void answer(int, siginfo_t* signal, void*) {
  if (signal->si_code != SI_QUEUE) return;
  const int code = errno;
  auto* asked = static_cast<Asked*>(signal->si_value.sival_ptr);
  asked->count = HxDebugTraceback::unwind(asked->addresses, std::size(asked->addresses));
  sem_post(&asked->answered);
  errno = code;
}

std::string ask(Asked& asked) {
  std::scoped_lock lock(asked.mutex);
  if (!asked.isAlive) return {};
  if (asked.owesAnswer && sem_trywait(&asked.answered) == 0) asked.owesAnswer = false;  // too late
  if (!asked.owesAnswer && pthread_sigqueue(asked.thread, kSignal, {.sival_ptr = &asked}) != 0)
    return {};
  timespec end;
  clock_gettime(CLOCK_REALTIME, &end);
  end.tv_sec += kPatience;
  while (sem_timedwait(&asked.answered, &end) != 0) {
    if (errno == EINTR) continue;
    asked.owesAnswer = true;
    return {};
  }
  asked.owesAnswer = false;
  return {reinterpret_cast<const char*>(asked.addresses), asked.count * sizeof(void*)};
}

void maskSignal(int how) {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, kSignal);
  pthread_sigmask(how, &signals, nullptr);
}

/// Exists until the thread's universe ends.
struct Readable final : ModuleState {
  Readable() {
    struct sigaction action {};
    action.sa_sigaction = answer;
    action.sa_flags = SA_SIGINFO | SA_RESTART;
    sigaction(kSignal, &action, nullptr);
    maskSignal(SIG_UNBLOCK);
  }
  ~Readable() override {
    std::scoped_lock lock(asked->mutex);
    asked->isAlive = false;
    maskSignal(SIG_BLOCK);  // ignore requests that come too late
  }
  const std::shared_ptr<Asked> asked = std::make_shared<Asked>();
};

}  // namespace

std::function<std::string()> LinuxThreads::stackReader() {
  return [asked = Universe::current().state<Readable>().asked] { return ask(*asked); };
}

}  // namespace talvo
