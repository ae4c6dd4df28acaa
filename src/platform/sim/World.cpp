/*
 * Runs simulated processes, their threads and scheduled actions on one real thread with a
 * simulated clock. Each step() picks at random one of those that are due and lets it run; when
 * nothing is due, runUntil() moves the clock to the next due time. The random numbers come from
 * one seeded generator, which also serves the network and the processes. A process leaves either
 * through end(), which lets its threads finish and reports leaks, or through kill(), which cuts it
 * off.
 */
#include "platform/sim/World.h"

#include <algorithm>

#include "platform/HxPlatformInfo.h"
#include "platform/LkDeviceUtils.h"

namespace talvo::sim {

// The disk and the keychain are looked up by name in the world and created at first use, so a
// later process with the same name finds what an earlier one stored.
SimulatedProcess::SimulatedProcess(World& world, std::string name, bool debug)
    : world_(world),
      name_(std::move(name)),
      disk_(world.disks_[name_]),
      keychain_(world.keychains_[name_]),
      process_({.clock = world.clock(),
                .print = [this](std::string_view line) { printed_.emplace_back(line); },
                .debug = debug}),
      main_(std::make_unique<Universe>(process_, name_)) {
  // These pointers don't own their objects, which exist longer than the process.
  process_.provide<Threads>(std::shared_ptr<Threads>(std::shared_ptr<void>(), this));
  process_.provide<Files>(std::shared_ptr<Files>(std::shared_ptr<void>(), &disk_));
  process_.provide<StandardFolders>(std::make_shared<StandardFolders>(disk_.folders()));
  process_.provide<LkDeviceUtils>(
      std::make_shared<LkDeviceUtils>(LkDeviceUtils{.deviceName = name_ + "'s device"}));
  process_.provide<HxLocalizationUtils>(localization_);
  process_.provide<TimeZone>(timeZone_);
  process_.provide<HxReachabilityImp>(reachability_);
  process_.provide<LkKeychainManager>(
      std::shared_ptr<LkKeychainManager>(std::shared_ptr<void>(), &keychain_));
  process_.provide<HxHttpClientImp_native>(std::make_shared<SimulatedHttp>(world, *this));
  process_.provide<HxPlatformInfo>(std::make_shared<HxPlatformInfo>());
  process_.provide<Randomness>(std::make_shared<SimulatedRandomness>(world.random()));
}

// Only queues the thread; `begin` runs in a later World::step(). Once endThreads() has been
// called, the request is dropped and neither function is called.
void SimulatedProcess::start(std::string name, std::function<void()> begin,
                             std::function<void()> ended) {
  if (!startsThreads_) return;
  auto thread = std::make_unique<Thread>();
  thread->universe = std::make_unique<Universe>(process_, std::move(name));
  thread->begin = std::move(begin);
  thread->ended = std::move(ended);
  threads_.push_back(std::move(thread));
}

void SimulatedProcess::endThread(size_t index) {
  // The thread leaves the list before its objects are destroyed, so that code which runs then sees
  // a list without it. `ended` comes last, when the universe is gone.
  auto thread = std::move(threads_[index]);
  threads_.erase(threads_.begin() + static_cast<std::ptrdiff_t>(index));
  for (auto& [name, count] : thread->universe->end())
    leaks_.push_back(thread->universe->name() + ": " + std::to_string(count) + " " + name);
  thread->universe = nullptr;
  if (thread->ended) thread->ended();
}

void SimulatedProcess::endThreads() {
  startsThreads_ = false;  // or a worker that is still referenced would start again
  while (!threads_.empty()) endThread(threads_.size() - 1);
}

void SimulatedProcess::serve(std::string_view address, HttpHandler handler) {
  std::string origin = originOf(address);
  if (origin.empty()) throw Error("Only http and https can be served");
  // The latest process to serve an origin takes it over. When the earlier one leaves the network,
  // the entry stays, since it now belongs to the other process.
  world_.network_.servers_.insert_or_assign(std::move(origin),
                                            Network::Server{this, std::move(handler)});
}

void SimulatedProcess::leaveNetwork() {
  Universe::Entered entered(*main_);  // objects that the handlers refer to are destroyed here
  std::erase_if(world_.network_.servers_,
                [this](auto& server) { return server.second.process == this; });
}

// The order matters: the handlers go first, as objects they hold would otherwise count as leaks of
// the main thread. Then the world runs on so that the threads can finish, and those that don't are
// reported by name and ended by force. The returned list is also cleared.
std::vector<std::string> SimulatedProcess::end() {
  leaveNetwork();
  for (auto& [name, count] : main_->end()) leaks_.push_back(std::to_string(count) + " " + name);
  process_.end();
  world_.runUntil([this] { return threads_.empty(); });
  hasEnded_ = true;
  for (auto& thread : threads_) leaks_.push_back("thread " + thread->universe->name());
  endThreads();
  return std::exchange(leaks_, {});
}

void SimulatedProcess::kill() {
  leaveNetwork();
  hasEnded_ = true;
  // Destructors still run below, but a killed process couldn't write anything more, so every disk
  // operation fails until they are done. The former faults then return for the next process that
  // uses this disk.
  Disk::Faults faults = std::exchange(disk_.faults, {.worksFor = 0});
  main_->end();
  endThreads();
  disk_.faults = faults;
  leaks_.clear();
}

World::World(uint64_t seed) : random_(seed) {}

World::~World() {
  // Pending actions can refer to objects of the processes, and end() runs the world again, so they
  // must be gone first.
  actions_.clear();
  for (auto& process : processes_) process->end();
}

SimulatedProcess& World::startProcess(std::string name, bool debug) {
  // Each process has its own allocation, so the returned reference stays valid when more are
  // started.
  processes_.push_back(
      std::unique_ptr<SimulatedProcess>(new SimulatedProcess(*this, std::move(name), debug)));
  return *processes_.back();
}

void World::after(double seconds, std::function<void()> action) {
  actions_.emplace(now() + seconds, std::move(action));
}

// Runs one thing that is due and returns true, or returns false without moving the clock. A thread
// is also ready if it hasn't begun or has been asked to end.
bool World::step() {
  struct Candidate {
    SimulatedProcess* process;
    SimulatedProcess::Thread* thread;  // null for the main thread
  };
  std::vector<Candidate> ready;
  for (auto& process : processes_) {
    if (!process->main_->hasEnded() && process->main_->nextDue() <= now())
      ready.push_back({process.get(), nullptr});
    for (auto& thread : process->threads_)
      if (thread->begin || thread->universe->isEndRequested() ||
          thread->universe->nextDue() <= now())
        ready.push_back({process.get(), thread.get()});
  }
  const bool isActionDue = !actions_.empty() && actions_.begin()->first <= now();
  if (ready.empty() && !isActionDue) return false;

  // The last number stands for the earliest action. With two ready threads and a due action, 0 and
  // 1 choose a thread and 2 the action.
  const size_t choice = random_() % (ready.size() + isActionDue);
  if (choice == ready.size()) {
    // The action is taken out before it runs, since it may schedule others.
    auto action = actions_.extract(actions_.begin());
    action.mapped()();
    return true;
  }
  auto [process, thread] = ready[choice];
  // Running a thread takes up to 0.0999 milliseconds, so time passes even if the threads are
  // always busy.
  clock_.now_ += static_cast<double>(random_() % 1000) * 1e-7;
  if (!thread) {
    process->main_->round();
    return true;
  }
  Universe& universe = *thread->universe;
  if (thread->begin) {
    Universe::Entered entered(universe);
    std::exchange(thread->begin, nullptr)();
  } else if (!universe.isEndRequested()) {
    universe.round();
  }
  if (universe.isEndRequested()) {
    // Searched again by address, because the list may have changed while the thread ran.
    auto place = std::ranges::find(process->threads_, thread,
                                   &std::unique_ptr<SimulatedProcess::Thread>::get);
    process->endThread(static_cast<size_t>(place - process->threads_.begin()));
  }
  return true;
}

double World::nextDue() const {
  double due = actions_.empty() ? Universe::kNever : actions_.begin()->first;
  for (auto& process : processes_) {
    if (!process->main_->hasEnded()) due = std::min(due, process->main_->nextDue());
    for (auto& thread : process->threads_) due = std::min(due, thread->universe->nextDue());
  }
  return due;
}

// Doesn't jump ahead to later timers; those wait for runFor() or runUntil().
void World::runUntilQuiet() {
  while (step()) {
  }
}

void World::runFor(double seconds) {
  double end = now() + seconds;
  runUntil([&] { return now() >= end; }, seconds);
}

bool World::runUntil(const std::function<bool()>& condition, double seconds) {
  double end = now() + seconds;
  while (!condition()) {
    if (now() >= end) return false;
    // Nothing is due, so skip the idle time, but neither backwards nor past the end. At 5 with an
    // end of 8, something due at 6.5 moves the clock to 6.5, and something due at 20 moves it to
    // 8.
    if (!step()) clock_.now_ = std::min(std::max(nextDue(), now()), end);
  }
  return true;
}

std::string World::consoles() const {
  std::string text;
  for (auto& process : processes_) {
    if (process->printed_.empty()) continue;
    text += "The console of " + process->name_ + ":\n";
    for (const std::string& line : process->printed_) text += line + "\n";
  }
  return text;
}

}  // namespace talvo::sim
