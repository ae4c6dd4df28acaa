#include "accounts/LkKeychainService.h"

#include "core/ModuleRegistry.h"
#include "platform/HxCurrentThread.h"
#include "platform/LkKeychainManager.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

namespace {

constexpr const char* kWorker = "LkKeychainServiceImp";

using Text = std::string_view;
constexpr Ask<std::optional<std::string>(Text key)> kRead{"read", kSecret};
constexpr Ask<void(Text key, Text value)> kWrite{"write", kSecret};
constexpr Ask<void(Text key)> kDelete{"delete", kSecret};

struct Client final : ModuleState {
  static HxWorkerThread& worker() { return *Universe::current().state<Client>().handle; }
  void releaseObjects() override { handle = nullptr; }
  Ref<HxWorkerThread> handle = make<HxWorkerThread>(kWorker);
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

void LkKeychainService::addWorkerTo(ModuleRegistry& registry) {
  registry.add(kWorker, [](Module&) {
    HxCurrentThread::setThreadPriority(Threads::Priority::low);
    auto& keychain = Universe::current().process().platform<LkKeychainManager>();
    HxRequestDispatcher::onMessage(
        kRead, [&keychain](const std::string& key) { return keychain.read(key); });
    HxRequestDispatcher::onMessageNoCancel(
        kWrite, [&keychain](const std::string& key, const std::string& value) {
          keychain.write(key, value);
        });
    HxRequestDispatcher::onMessageNoCancel(
        kDelete, [&keychain](const std::string& key) { keychain.remove(key); });
  });
}

}  // namespace talvo
