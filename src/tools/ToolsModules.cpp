#include "tools/ToolsModules.h"

#include "accounts/LkKeychainService.h"
#include "media/HxZuPurgeSettings.h"
#include "net/HxHttpClient.h"
#include "service/ServiceAccess.h"
#include "tools/coverage/CoverageModules.h"
#include "tools/lint/LkLuaDecompiler.h"
#include "tools/prompt/PromptModel.h"
#include "tools/script/ScriptMethods.h"
#include "tools/selftest/SelfTestModules.h"

namespace talvo {

namespace {

void addKeychain(Module& module) {
  method(module, "readP", LkKeychainService::readP);
  method(module, "writeP", LkKeychainService::writeP);
  method(module, "deleteP", LkKeychainService::deleteP);
}

void addHttp(Module& module) {
  using Options = std::optional<HttpOptions>;
  using Queue = HxHttpClient::Queue;
  // `queue` is "FIFO", "LIFO", "High" or "Low".
  method(module, "getP", [](std::string_view url, Options options, Value queue) {
    return AnyPromise(HxHttpClient::getP(url, options.value_or(HttpOptions()),
                                         queue == "LIFO"   ? Queue::newestFirst
                                         : queue == "High" ? Queue::high
                                         : queue == "Low"  ? Queue::low
                                                           : Queue::oldestFirst));
  });
  method(module, "putP", [](std::string_view url, Value data, Options options) {
    return AnyPromise(HxHttpClient::putP(url, data, options.value_or(HttpOptions())));
  });
  method(module, "responseMatchesContentType", HxHttpClient::responseMatchesContentType);
  method(module, "responseContentTypeIsJson", HxHttpClient::responseContentTypeIsJson);
}

void addPictures(Module& module) {
  method(module, "size", [](Ref<LkImage> image) { return Values{image->width, image->height}; });
  // Returns red, green and blue, from 0 to 255.
  method(module, "colorAt", [](Ref<LkImage> image, uint32_t x, uint32_t y) {
    const size_t index = size_t{y} * image->width + x;
    const std::string_view color = image->pixels().view().substr(index * 4, 3);
    Values parts;
    for (char part : color) parts.push(static_cast<uint8_t>(part));
    return parts;
  });
}

}  // namespace

void ToolsModules::addTo(ModuleRegistry& registry) {
  addUtilitiesTo(registry);
  addThreadsTo(registry);
  addStoresTo(registry);
  addLibraryTo(registry);
  registry.add("HxHttpClient", addHttp);
  registry.add("HxZuPurgeSettings", [](Module& module) {
    method(module, "minimumFreeSpace", HxZuPurgeSettings::minimumFreeSpace);
  });
  registry.add("LkImage", addPictures);
  registry.add("LkKeychainService", addKeychain);
  registry.add("ServiceAccess", [](Module& module) {
    method(module, "url", [] { return ServiceAccess::current().url; });
  });
  CoverageModules::addTo(registry);
  LkLuaDecompiler::addTo(registry);
  PromptModel::addTo(registry);
  SelfTestModules::addTo(registry);
}

}  // namespace talvo
