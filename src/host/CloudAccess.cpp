/*
 * Sets up the program's own cloud service and tells the process how to reach it. The process must
 * already have its Randomness and StandardFolders, which are looked up here.
 */
#include "host/CloudAccess.h"

#include "platform/Randomness.h"
#include "platform/StandardFolders.h"
#include "service/LocalService.h"
#include "service/ServiceAccess.h"
#include "util/LkStringUtils.h"

namespace talvo {

cloud::Client newClient(const Process& process) {
  std::string bytes(16, '\0');
  process.platform<Randomness>().fill(std::as_writable_bytes(std::span(bytes)));
  std::string secret = LkStringUtils::convertToHex(bytes);
  // Each position counts the hyphens inserted before it, so the 32 digits end up in groups of 8,
  // 4, 4, 4 and 12.
  for (size_t hyphen : {8, 13, 18, 23}) secret.insert(hyphen, "-");
  return {.id = "TalvoAndroid1", .secret = secret, .redirects = {"talvo://spindara"}};
}

std::string serviceFolder(const Process& process) {
  return process.platform<StandardFolders>().paths.at("zorvaAppData") + "/service";
}

void provideCloudService(Process& process, std::shared_ptr<HxHttpClientImp_native> others) {
  cloud::Client client = newClient(process);
  cloud::Service::Options options{
      .folder = serviceFolder(process), .clients = {client}, .recordedRequests = 0};
  // Has to come before the next step, which moves `options` away. Both sides get the same client
  // id and secret.
  process.provide(std::make_shared<ServiceAccess>(
      ServiceAccess{.url = options.url, .clientId = client.id, .clientSecret = client.secret}));
  process.provide<HxHttpClientImp_native>(
      std::make_shared<cloud::LocalService>(process, std::move(options), std::move(others)));
}

}  // namespace talvo
