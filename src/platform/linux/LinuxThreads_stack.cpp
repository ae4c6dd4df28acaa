// Reads the stack of another thread, even if that thread hangs. A signal interrupts the thread, and
// the signal handler records the stack.

#include <pthread.h>
#include <semaphore.h>
#include <signal.h>

#include <cerrno>
#include <ctime>

#include "core/HxDebugTraceback.h"
#include "core/Mutex.h"
#include "platform/linux/LinuxThreads.h"

namespace talvo {

namespace {

constexpr int kSignal = SIGURG;  // unused by other code, and ignored by default
constexpr time_t kPatience = 1;  // seconds

/// What other threads need to ask for a thread's stack.
struct TargetThread {
  TargetThread() { sem_init(&answered, 0, 0); }
  ~TargetThread() { sem_destroy(&answered); }

  const pthread_t thread = pthread_self();
  Mutex mutex;  // allows one request at a time
  bool isAlive GUARDED_BY(mutex) = true;
  bool isAnswerPending GUARDED_BY(mutex) = false;
  sem_t answered;
  const void* addresses[100];
  size_t count = 0;
};

/// The signal handler. It may only call functions that are safe in signal handlers.
void answer(int, siginfo_t* signal, void*) {
  if (signal->si_code != SI_QUEUE) return;
  const int code = errno;
  auto* target = static_cast<TargetThread*>(signal->si_value.sival_ptr);
  target->count = HxDebugTraceback::unwind(target->addresses, std::size(target->addresses));
  sem_post(&target->answered);
  errno = code;
}

std::string ask(TargetThread& target) {
  Lock lock(target.mutex);
  if (!target.isAlive) return {};
  if (target.isAnswerPending && sem_trywait(&target.answered) == 0)
    target.isAnswerPending = false;  // too late
  if (!target.isAnswerPending &&
      pthread_sigqueue(target.thread, kSignal, {.sival_ptr = &target}) != 0)
    return {};
  timespec end;
  clock_gettime(CLOCK_REALTIME, &end);
  end.tv_sec += kPatience;
  while (sem_timedwait(&target.answered, &end) != 0) {
    if (errno == EINTR) continue;
    target.isAnswerPending = true;
    return {};
  }
  target.isAnswerPending = false;
  return {reinterpret_cast<const char*>(target.addresses), target.count * sizeof(void*)};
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
    Lock lock(target->mutex);
    target->isAlive = false;
    maskSignal(SIG_BLOCK);  // ignore requests that come too late
  }
  const std::shared_ptr<TargetThread> target = std::make_shared<TargetThread>();
};

}  // namespace

std::function<std::string()> LinuxThreads::stackReader() {
  return [target = Universe::current().state<Readable>().target] { return ask(*target); };
}

}  // namespace talvo
