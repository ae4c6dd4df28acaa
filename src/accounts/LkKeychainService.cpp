#include "accounts/LkKeychainService.h"

#include <set>

#include "accounts/ZuAccountService.h"
#include "core/HxArguments_uuid.h"
#include "core/ModuleRegistry.h"
#include "platform/HxCurrentThread.h"
#include "platform/LkKeychainManager.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "runtime/workers/HxWorkerThread.h"
#include "util/LkPrefs.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

constexpr const char* kWorker = "LkKeychainServiceImp";

using Text = std::string_view;
constexpr Ask<std::optional<std::string>(Text key)> kRead{"read", kSecret};
constexpr Ask<void(Text key, Text value)> kWrite{"write", kSecret};
constexpr Ask<void(Text key)> kDelete{"delete", kSecret};
constexpr Ask<void(Text userId)> kDeleteOthers{"deleteOthers"};

struct Client final : ModuleState {
  static HxWorkerThread& worker() { return *Universe::current().state<Client>().handle; }
  void releaseObjects() override { handle = nullptr; }
  Ref<HxWorkerThread> handle = make<HxWorkerThread>(kWorker);
};

/// On the worker. Notes which users have an entry, since no keychain tells.
class Keychain {
 public:
  std::optional<std::string> read(const std::string& key) const { return entries_.read(key); }
  void write(const std::string& key, const std::string& value) {
    if (HxArguments_uuid::isUuid(std::string_view(key))) {
      std::set<std::string> known = users();
      known.insert(key);
      note(known);
    }
    entries_.write(key, value);
  }
  void remove(const std::string& key) {
    entries_.remove(key);
    std::set<std::string> known = users();
    if (known.erase(key) > 0) note(known);
  }
  void removeOthersThan(std::string_view userId) {
    for (const std::string& user : users()) {
      if (user == userId) continue;
      try {
        remove(user);
      } catch (const Error&) {
        // The next start tries again.
      }
    }
  }

 private:
  static constexpr const char* kUsers = "usersInKeychain";
  static std::set<std::string> users() {
    const Value known = LkPrefs::get(kUsers);
    if (!known.isText()) return {};
    const std::vector<std::string> ids = LkStringUtils::split(known.text(), " ");
    return {ids.begin(), ids.end()};
  }
  static void note(const std::set<std::string>& users) {
    const std::string ids = LkStringUtils::join({users.begin(), users.end()}, " ");
    LkPrefs::set(kUsers, users.empty() ? Value() : Value(ids));
  }

  LkKeychainManager& entries_ = Universe::current().process().platform<LkKeychainManager>();
};

}  // namespace

Promise<std::optional<std::string>> LkKeychainService::readP(std::string_view key) {
  return Client::worker().requestP(kRead(key));
}

Running<void> LkKeychainService::writeP(std::string_view key, std::string_view value) {
  return Client::worker().requestP(kWrite(key, value))->runUntilDoneP();
}

Running<void> LkKeychainService::deleteP(std::string_view key) {
  return Client::worker().requestP(kDelete(key))->runUntilDoneP();
}

void LkKeychainService::start() {
  // The current user is read here, since a sign-out may follow before the worker has started.
  const std::string userId = ZuAccountService::getCurrentUserId().value_or("");
  Client::worker().requestP(kDeleteOthers(userId))->runUntilDone();
}

void LkKeychainService::addWorkerTo(ModuleRegistry& registry) {
  registry.add(kWorker, [](Module&) {
    HxCurrentThread::setThreadPriority(Threads::Priority::low);
    auto keychain = std::make_shared<Keychain>();
    HxRequestDispatcher::onMessage(
        kRead, [keychain](const std::string& key) { return keychain->read(key); });
    HxRequestDispatcher::onMessageNoCancel(
        kWrite, [keychain](const std::string& key, const std::string& value) {
          keychain->write(key, value);
        });
    HxRequestDispatcher::onMessageNoCancel(
        kDelete, [keychain](const std::string& key) { keychain->remove(key); });
    HxRequestDispatcher::onMessageNoCancel(
        kDeleteOthers, [keychain](std::string_view userId) { keychain->removeOthersThan(userId); });
  });
}

}  // namespace talvo
