#pragma once

// The device of a simulated process: the user's settings, which a test can change, and random
// numbers that depend on the seed.

#include <map>
#include <random>

#include "core/Error.h"
#include "platform/HxLocalizationUtils.h"
#include "platform/HxReachabilityImp.h"
#include "platform/LkKeychainManager.h"
#include "platform/Randomness.h"
#include "platform/TimeZone.h"

namespace talvo::sim {

struct SimulatedLocalization final : HxLocalizationUtils {
  std::string getLocaleId() const override { return localeId; }
  std::string localeId = "en-US";
};

struct SimulatedTimeZone final : TimeZone {
  std::chrono::seconds offsetAt(std::chrono::sys_seconds moment) const override;
  /// A time zone from the tz database, such as "Europe/Berlin".
  std::string name = "UTC";
};

class SimulatedReachability final : public HxReachabilityImp {
 public:
  /// Sets the status of all servers. HxReachabilityImp::statusOf lists the values.
  void set(std::string status);
  const std::string& status() const noexcept { return status_; }
  std::string statusOf(const std::string&) override { return status_; }

 private:
  std::string status_ = "wifi";
};

/// A keychain in memory. It exists longer than the processes on its device.
class SimulatedKeychain final : public LkKeychainManager {
 public:
  std::optional<std::string> read(const std::string& key) override {
    check();
    auto found = entries.find(key);
    return found == entries.end() ? std::nullopt : std::optional(found->second);
  }
  void write(const std::string& key, const std::string& value) override {
    check();
    entries[key] = value;
  }
  void remove(const std::string& key) override {
    check();
    entries.erase(key);
  }

  std::map<std::string, std::string> entries;
  /// If not empty, each operation raises an Error with this message.
  std::string fault;

 private:
  void check() const {
    if (!fault.empty()) throw Error(fault);
  }
};

class SimulatedRandomness final : public Randomness {
 public:
  explicit SimulatedRandomness(std::mt19937_64& random) : random_(random) {}
  void fill(std::span<std::byte> bytes) override {
    for (std::byte& byte : bytes) byte = static_cast<std::byte>(random_());
  }

 private:
  std::mt19937_64& random_;
};

}  // namespace talvo::sim
