#include "platform/linux/LinuxThreads.h"

#include <pthread.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>

namespace talvo {

namespace {
constexpr double kPauseBeforeSleep = 1e-5;
constexpr double kLongestSleep = 86400;  // an infinite time would overflow the clock
}  // namespace

double SystemClock::now() const {
  auto sinceEpoch = std::chrono::system_clock::now().time_since_epoch();
  return std::chrono::duration<double>(sinceEpoch).count() - kUnixTimeOf2001;
}

double SystemClock::monotonic() const {
  auto sinceStart = std::chrono::steady_clock::now().time_since_epoch();
  return std::chrono::duration<double>(sinceStart).count();
}

ThreadLoop::ThreadLoop(Process& process, std::string name)
    : universe_(process, std::move(name), [this] { wake(); }) {}

void ThreadLoop::wake() {
  // If the thread is awake, setting the flag is enough.
  if (woken_.exchange(true) || !asleep_) return;
  // Taking the lock makes sure that the thread has either seen the flag or is sleeping. Release it
  // before waking the thread, which would otherwise have to wait for the lock.
  {
    Lock lock(mutex_);
  }
  wakeUp_.notifyOne();
}

void ThreadLoop::run() {
  runUntil([this] { return universe_.isEndRequested(); });
}

void ThreadLoop::runUntil(const std::function<bool()>& isOver) {
  while (!isOver()) {
    double due = universe_.nextDue();
    if (due > universe_.process().clock().monotonic()) sleepUntil(due);
    universe_.round();
  }
}

void ThreadLoop::sleepUntil(double due) {
  // Many messages in a row arrive faster than a thread can fall asleep and wake up. So wait
  // actively for a short time; several messages can be processed together then. (Don't call `yield`
  // here. On a busy machine the thread would lose its time slices, because the system treats a
  // yield as a fully used slice.)
  const Clock& clock = universe_.process().clock();
  const double pauseEnd = clock.monotonic() + kPauseBeforeSleep;
  while (!woken_ && clock.monotonic() < pauseEnd) {
  }
  if (!woken_) {
    Lock lock(mutex_);
    asleep_ = true;
    double wait = std::min(due - clock.monotonic(), kLongestSleep);
    const auto end = std::chrono::steady_clock::now() + std::chrono::duration<double>(wait);
    while (!woken_ && wakeUp_.waitUntil(mutex_, end)) {
    }
    asleep_ = false;
  }
  woken_ = false;
}

LinuxThreads::LinuxThreads(Process& process, double patience)
    : process_(process), patience_(patience) {
  process.provide<Threads>(std::shared_ptr<Threads>(std::shared_ptr<void>(), this));
}

LinuxThreads::~LinuxThreads() {
  process_.end();
  // Threads may start other threads until the last one has ended.
  Lock lock(mutex_);
  while (!threads_.empty()) {
    const auto end = std::chrono::steady_clock::now() + patience_;
    while (ended_.empty() && hasEnded_.waitUntil(mutex_, end)) {
    }
    if (ended_.empty()) {
      for (const Started& thread : threads_)
        process_.print("The thread " + thread.name + " hangs; the program exits without it");
      std::_Exit(EXIT_FAILURE);
    }
    joinEnded();
  }
}

void LinuxThreads::joinEnded() {
  for (std::thread::id id : std::exchange(ended_, {})) {
    auto ended =
        std::ranges::find(threads_, id, [](auto& started) { return started.thread.get_id(); });
    if (ended == threads_.end()) continue;
    ended->thread.join();
    threads_.erase(ended);
  }
}

void LinuxThreads::start(std::string name, std::function<void()> begin,
                         std::function<void()> ended) {
  Lock lock(mutex_);
  joinEnded();
  auto run = [this, name, begin = std::move(begin), ended = std::move(ended)]() mutable {
    pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
    {
      ThreadLoop loop(process_, std::move(name));
      {
        Universe::Entered entered(loop.universe());
        std::exchange(begin, nullptr)();
      }
      loop.run();
    }
    if (ended) ended();
    Lock lock(mutex_);
    ended_.push_back(std::this_thread::get_id());
    hasEnded_.notifyOne();
  };
  threads_.push_back({std::move(name), std::thread(std::move(run))});
}

void LinuxThreads::setPriority(Priority priority) {
  // An unprivileged thread can lower its priority with a nice value, but can't raise it again. So
  // low priority uses the batch scheduling policy, which a thread can leave.
  sched_param parameters{};
  pthread_setschedparam(pthread_self(), priority == Priority::low ? SCHED_BATCH : SCHED_OTHER,
                        &parameters);
  setpriority(PRIO_PROCESS, 0, priority == Priority::high ? -5 : 0);
}

}  // namespace talvo
