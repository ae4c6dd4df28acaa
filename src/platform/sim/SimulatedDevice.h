#pragma once

// The device of a simulated process: its user's settings, which a test may change, and seeded
// chance.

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
  /// A name of the tz database, such as "Europe/Berlin".
  std::string name = "UTC";
};

class SimulatedReachability final : public HxReachabilityImp {
 public:
  /// From now on every server is reached in this way; see HxReachabilityImp.
  void set(std::string status);
  const std::string& status() const noexcept { return status_; }
  std::string statusOf(const std::string&) override { return status_; }

 private:
  std::string status_ = "wifi";
};

/// It outlives the processes of its device.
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
  /// While this isn't empty, every use fails with it.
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
