#pragma once

// A simulated world, in which all universes of all processes run on the calling thread. In each
// step, a scheduler picks one event loop at random and runs it, and the clock moves on by a small
// random time. When all loops are idle, the clock jumps to the next timer. So waiting for fifteen
// seconds takes no time, and race conditions are found by trying different seeds. A seed that fails
// will always fail in the same way.
//
// The processes can communicate over a network (Network.h). Each can be killed and started again.

#include <deque>
#include <memory>
#include <random>
#include <vector>

#include "core/Universe.h"
#include "platform/Threads.h"
#include "platform/sim/Disk.h"
#include "platform/sim/Network.h"
#include "platform/sim/SimulatedDevice.h"

namespace talvo::sim {

class World;

class SimulatedClock final : public Clock {
 public:
  double now() const override { return now_; }
  double monotonic() const override { return now_; }

 private:
  friend class World;
  double now_ = 631152000;  // 2021-01-01, a Friday
};

/// A process of the simulated world. Code runs on its main thread while a `Universe::Entered` for
/// `main()` exists.
class SimulatedProcess final : public Threads {
 public:
  Process& process() noexcept { return process_; }
  /// The universe of the main thread.
  Universe& main() noexcept { return *main_; }
  /// The device's disk. It exists longer than the process, and a later process with the same name
  /// uses it again.
  Disk& disk() noexcept { return disk_; }
  /// Everything that the process has printed to the console.
  std::vector<std::string>& printed() noexcept { return printed_; }
  /// The device's settings. Each new process begins with the default ones. Set the language before
  /// any module has read it.
  SimulatedLocalization& localization() noexcept { return *localization_; }
  SimulatedTimeZone& timeZone() noexcept { return *timeZone_; }
  SimulatedReachability& reachability() noexcept { return *reachability_; }
  /// The device's keychain. Like the disk, it is used again by a later process with the same name.
  SimulatedKeychain& keychain() noexcept { return keychain_; }

  /// Answers requests to an address, such as "https://photos.example", until the process ends.
  /// `handler` is called on the main thread.
  void serve(std::string_view address, HttpHandler handler);

  void start(std::string name, std::function<void()> begin, std::function<void()> ended) override;
  void setPriority(Priority) override {}

  /// Ends the main thread and then the process, and waits up to a minute for the other threads.
  /// Returns the names of threads that haven't ended, and the classes of objects that have leaked.
  std::vector<std::string> end();
  /// Ends all threads immediately. What they do while they end no longer reaches the disk or the
  /// network.
  void kill();
  bool hasEnded() const noexcept { return hasEnded_; }

 private:
  friend class World;
  struct Thread {
    std::unique_ptr<Universe> universe;
    std::function<void()> begin;
    std::function<void()> ended;
  };
  SimulatedProcess(World& world, std::string name, bool debug);
  void endThread(size_t index);
  void endThreads();
  void leaveNetwork();

  World& world_;
  std::string name_;
  Disk& disk_;
  SimulatedKeychain& keychain_;
  std::vector<std::string> printed_;
  std::vector<std::string> leaks_;
  bool hasEnded_ = false;
  bool startsThreads_ = true;
  std::shared_ptr<SimulatedLocalization> localization_ = std::make_shared<SimulatedLocalization>();
  std::shared_ptr<SimulatedTimeZone> timeZone_ = std::make_shared<SimulatedTimeZone>();
  std::shared_ptr<SimulatedReachability> reachability_ = std::make_shared<SimulatedReachability>();
  Process process_;
  std::unique_ptr<Universe> main_;
  std::vector<std::unique_ptr<Thread>> threads_;
};

class World {
 public:
  explicit World(uint64_t seed = 1);
  ~World();

  /// Starts a process on the device of that name. Process::Options describes `debug`.
  SimulatedProcess& startProcess(std::string name, bool debug = true);
  Network& network() noexcept { return network_; }
  /// Calls `action` after this many seconds, between two steps.
  void after(double seconds, std::function<void()> action);

  /// Runs one step of an event loop that has something to do now, or one action of `after` that is
  /// due. Returns false if there is neither.
  bool step();
  /// Runs until no event loop has anything to do now. Doesn't wait for timers.
  void runUntilQuiet();
  /// Runs for this many simulated seconds.
  void runFor(double seconds);
  /// Runs until `condition` returns true. Returns false if that takes more than this many simulated
  /// seconds.
  bool runUntil(const std::function<bool()>& condition, double seconds = 60);

  /// Returns everything that all processes have printed, with their names.
  std::string consoles() const;

  double now() const noexcept { return clock_.now_; }
  const Clock& clock() const noexcept { return clock_; }
  /// The only source of random numbers in this world, so that a seed always gives the same result.
  std::mt19937_64& random() noexcept { return random_; }

 private:
  friend class SimulatedProcess;
  double nextDue() const;

  std::mt19937_64 random_;
  SimulatedClock clock_;
  Network network_{*this};
  std::multimap<double, std::function<void()>> actions_;  // by the time at which they are due
  // By the names of processes. They exist longer than the processes.
  std::map<std::string, Disk> disks_;
  std::map<std::string, SimulatedKeychain> keychains_;
  std::deque<std::unique_ptr<SimulatedProcess>> processes_;
};

}  // namespace talvo::sim
