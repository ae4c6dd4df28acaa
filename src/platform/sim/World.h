#pragma once

// The simulated world: every universe of every process runs on the calling thread. A seeded
// scheduler picks the next loop to step, each step costs a little seeded time, and when all loops
// are idle the clock jumps to the next timer. So a delay of fifteen seconds costs nothing, a race
// is found by trying seeds, and a failing seed fails again.
//
// Processes reach one another over a network (Network.h), and each can be killed and started again.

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

/// A process of the simulated world, with a main thread that the caller drives.
class SimulatedProcess final : public Threads {
 public:
  Process& process() noexcept { return process_; }
  /// The universe of the main thread.
  Universe& main() noexcept { return *main_; }
  /// The device's disk. It outlives the process: another one of the same name finds it again.
  Disk& disk() noexcept { return disk_; }
  /// What the process printed on its console.
  std::vector<std::string>& printed() noexcept { return printed_; }
  /// The device's settings; a test changes the language before any module asks for it.
  SimulatedLocalization& localization() noexcept { return *localization_; }
  SimulatedTimeZone& timeZone() noexcept { return *timeZone_; }
  SimulatedReachability& reachability() noexcept { return *reachability_; }
  SimulatedKeychain& keychain() noexcept { return keychain_; }

  /// Serves an address, such as "https://photos.example", as long as the process runs. The handler
  /// is called on the main thread.
  void serve(std::string_view address, HttpHandler handler);

  void start(std::string name, std::function<void()> begin, std::function<void()> ended) override;
  void setPriority(Priority) override {}

  /// Ends the main thread, then the process, and gives the other threads a minute to end. Gives
  /// those that didn't, and the classes of objects that are still alive, which are leaks.
  std::vector<std::string> end();
  /// Ends all threads at once. Nothing that they still do reaches the disk or the network.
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

  SimulatedProcess& startProcess(std::string name, bool debug = true);
  Network& network() noexcept { return network_; }
  /// Does something in so many seconds, between the steps of the loops.
  void after(double seconds, std::function<void()> action);

  /// Steps one loop that has something to do; false when none has.
  bool step();
  /// Runs until no loop has anything to do, without letting idle time pass.
  void runUntilQuiet();
  /// Runs for so many seconds.
  void runFor(double seconds);
  /// Runs until the condition holds; false when it doesn't within so many seconds.
  bool runUntil(const std::function<bool()>& condition, double seconds = 60);

  /// What all processes have printed, each under its name.
  std::string consoles() const;

  double now() const noexcept { return clock_.now_; }
  const Clock& clock() const noexcept { return clock_; }
  /// The world's only source of chance.
  std::mt19937_64& random() noexcept { return random_; }

 private:
  friend class SimulatedProcess;
  double nextDue() const;

  std::mt19937_64 random_;
  SimulatedClock clock_;
  Network network_{*this};
  std::multimap<double, std::function<void()>> actions_;  // by the time when they are due
  // By the names of processes, which they outlive.
  std::map<std::string, Disk> disks_;
  std::map<std::string, SimulatedKeychain> keychains_;
  std::deque<std::unique_ptr<SimulatedProcess>> processes_;
};

}  // namespace talvo::sim
