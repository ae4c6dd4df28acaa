#include "tools/ToolsModules.h"

#include "accounts/LkKeychainService.h"
#include "core/LkLogging.h"
#include "core/LkTableArchiving.h"
#include "core/LkTableUtils.h"
#include "docstore/overlay/ZuDocStore.h"
#include "docstore/slots/HxDocStore.h"
#include "indexstore/HxIndexStore.h"
#include "media/HxZuPurgeSettings.h"
#include "net/HxHttpClient.h"
#include "platform/HxPlatformInfo.h"
#include "reactive/HxTimer_promises.h"
#include "runtime/HxCapabilities.h"
#include "runtime/HxReachability.h"
#include "runtime/diagnostics/HxLeakCheck.h"
#include "runtime/workers/HxWorkerThread.h"
#include "service/ServiceAccess.h"
#include "tools/coverage/CoverageModules.h"
#include "tools/lint/LkLuaDecompiler.h"
#include "tools/prompt/PromptModel.h"
#include "tools/script/ScriptMethods.h"
#include "tools/selftest/SelfTestModules.h"
#include "util/Json.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"
#include "util/LkRecursiveFilesIterator.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

void addWorkerMethods(Module& module) {
  using Worker = Ref<HxWorkerThread>;
  method(module, "make", [](std::string_view initModule, Value argument) {
    return make<HxWorkerThread>(initModule, argument);
  });
  method(module, "threadIsReadyP", &HxWorkerThread::threadIsReadyP);
  method(module, "requestP", [](Worker worker, std::string_view message, Args values) {
    return worker->requestP(message, Values(values));
  });
  method(module, "requestE", [](Worker worker, std::string_view message, Args values) {
    return worker->requestE(message, Values(values));
  });
  method(module, "requestB", [](Worker worker, std::string_view message, Args values) {
    return worker->requestB(message, Values(values));
  });
  method(module, "close", &Closeable::close);
}

void addPromiseMethods(Module& module) {
  method(module, "mapP", [](AnyPromise promise, Function map) {
    return promise->mapP([map](Args statusAndValues) { return map(statusAndValues); });
  });
  method(module, "mapDataP", [](AnyPromise promise, Function map) {
    return promise->mapDataP_new([map](Args data) { return map(data); });
  });
}

void addNodeMethods(Module& module) {
  method(module, "valueNow", [](AnyBehavior node) { return node->valueNow(); });
  method(module, "onDataB",
         [](AnyBehavior node, Function callback) { return node->onDataB(callback); });
}

// What the language lacks, and self-tests try.

void addClock(Module& module) {
  method(module, "timeNow", LkDate::timeNow);
  method(module, "timeNowForAnimation", LkDate::timeNowForAnimation);
  method(module, "timeInIso8601FormatWithTimeZone",
         [](std::optional<double> time) { return LkDate::timeInIso8601FormatWithTimeZone(time); });
}

void addFiles(Module& module) {
  method(module, "exists", LkFileUtils::exists);  // "file", "directory" or nothing
  method(module, "copy", orFail(LkFileUtils::copy));
  method(module, "move", orFail(LkFileUtils::move));
  method(module, "mkdir", orFail(LkFileUtils::mkdir));
  method(module, "readFile", orFail(LkFileUtils::readFile));
  method(module, "replaceFile", orFail(LkFileUtils::replaceFile));
  method(module, "remove", orFail(LkFileUtils::remove));
  method(module, "saveToUniquelyNamedFile", orFail(LkFileUtils::saveToUniquelyNamedFile));
  // In bytes, and absent where it can't be told.
  method(module, "freeSpaceAtPath", [](std::string path) -> Value {
    auto space = LkFileUtils::checkFreeSpaceAtPath(path);
    return space ? Value(space->free) : Value();
  });
  method(module, "modificationDateAtPath", [](std::string path) -> Value {
    auto attributes = LkFileUtils::fileAttributesAtPath(path);
    return attributes ? Value(attributes->fileModificationDate) : Value();
  });
}

/// All files below a folder, at every depth.
Table filesBelow(const std::string& folder) {
  Table paths;
  LkRecursiveFilesIterator files(folder);
  for (const std::string& path : files) paths.append(path);
  for (const auto& [unread, reason] : files.failures()) throw Error(unread + ": " + reason);
  return paths;
}

void addPaths(Module& module) {
  method(module, "child", LkPathUtils::child);
  method(module, "parent", LkPathUtils::parent);
  method(module, "leafName", LkPathUtils::leafName);
  method(module, "getStandardFilePath", LkPathUtils::getStandardFilePath);
}

/// The language's own functions know English letters only.
void addTexts(Module& module) {
  method(module, "lower", LkStringUtils::lower);
  method(module, "upper", LkStringUtils::upper);
  method(module, "trim", LkStringUtils::trim);
  method(module, "split", [](std::string_view text, std::string_view separator) {
    Table parts;
    for (const std::string& part : LkStringUtils::split(text, separator)) parts.append(part);
    return parts;
  });
}

void addKeychain(Module& module) {
  method(module, "readP", LkKeychainService::readP);
  method(module, "writeP", LkKeychainService::writeP);
  method(module, "deleteP", LkKeychainService::deleteP);
}

void addStore(Module& module) {
  method(module, "make", [](std::string_view id) { return make<ZuDocStore>(id); });
  method(module, "applyOverlayToDocumentP", &ZuDocStore::applyOverlayToDocumentP);
  method(module, "applyOverlaysP", &ZuDocStore::applyOverlaysP);
  method(module, "docValueOnceP",
         [](Ref<ZuDocStore> store, std::string_view docType, std::string_view docId) {
           return store->docValueOnceP(docType, docId);
         });
  method(module, "DEBUG_dumpCoverageP", &ZuDocStore::DEBUG_dumpCoverageP);
  method(module, "close", &Closeable::close);
}

void addIndex(Module& module) {
  method(module, "make", [](Value documents, std::string_view definition) {
    if (auto* store = documents.as<HxDocStore>()) return make<HxIndexStore>(Ref(store), definition);
    if (auto* store = documents.as<ZuDocStore>()) return make<HxIndexStore>(Ref(store), definition);
    throw Error("HxIndexStore.make takes a document store");
  });
  // Gives a list of rows, each a list.
  method(module, "queryP", [](Ref<HxIndexStore> index, std::string_view sql, Args arguments) {
    return index->queryP(sql, Values(arguments))->mapDataP([](Rows rows) {
      Table list;
      for (const Row& row : rows) {
        Table fields;
        for (size_t i = 0; i < row.size(); i++) fields.set(i + 1, row.value(i));
        list.append(fields);
      }
      return list;
    });
  });
  method(module, "DEBUG_dumpCoverageP", &HxIndexStore::DEBUG_dumpCoverageP);
  method(module, "close", &Closeable::close);
}

void addHttp(Module& module) {
  using Options = std::optional<HttpOptions>;
  using Queue = HxHttpClient::Queue;
  // The queue is "FIFO", "LIFO", "High" or "Low".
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
  // Red, green and blue, from 0 to 255.
  method(module, "colorAt", [](Ref<LkImage> image, uint32_t x, uint32_t y) {
    const size_t place = size_t{y} * image->width + x;
    const std::string_view color = image->pixels().view().substr(place * 4, 3);
    Values parts;
    for (char part : color) parts.push(static_cast<uint8_t>(part));
    return parts;
  });
}

void addTables(Module& module) {
  method(module, "deepEquals", [](Value a, Value b, std::optional<int> maxDepth) {
    return LkTableUtils::deepEquals(a, b, maxDepth.value_or(10), true);
  });
}

// For developers.

/// LkLogging.log("HxRequestDispatcher"):setLevel("DEBUG"), on the thread that runs the script.
void addLogs(Module& module) {
  method(module, "log", [](std::string_view name) {
    Log& log = LkLogging::log(name);
    return Table{{"setLevel", Function([&log](Table handle, std::string_view level) {
                    log.setLevel(level);
                    return handle;
                  })}};
  });
}

void addCapabilities(Module& module) {
  method(module, "setCapability", HxCapabilities::setCapability);
  method(module, "getCapability", HxCapabilities::getCapability);
  method(module, "addFilter", HxCapabilities::addFilter);
  method(module, "callFilters", [](std::string_view filterName, Args values) {
    return HxCapabilities::callFilters(filterName, Values(values));
  });
}

void addLeakCheck(Module& module) {
  method(module, "begin", HxLeakCheck::begin);
  method(module, "dumpThisUniverseWithOptions", [](std::optional<Table> options) {
    return HxLeakCheck::dumpThisUniverseWithOptions(options.value_or(Table()));
  });
}

}  // namespace

void ToolsModules::addTo(ModuleRegistry& registry) {
  registry.add("HxWorkerThread", addWorkerMethods);
  registry.add("LkPromise", addPromiseMethods);
  registry.add("LkReactive", addNodeMethods);
  registry.add("HxHttpClient", addHttp);
  registry.add("HxCapabilities", addCapabilities);
  registry.add("HxIndexStore", addIndex);
  registry.add("HxLeakCheck", addLeakCheck);
  registry.add("LkDate", addClock);
  registry.add("LkFileUtils", addFiles);
  registry.add("LkImage", addPictures);
  registry.add("LkKeychainService", addKeychain);
  registry.add("LkLogging", addLogs);
  registry.add("LkPathUtils", addPaths);
  registry.add("LkStringUtils", addTexts);
  registry.add("LkTableUtils", addTables);
  registry.add("ZuDocStore", addStore);
  // Those with one function.
  auto add = [&registry](const char* module, const char* name, auto function) {
    registry.add(module, [=](Module& module) { method(module, name, function); });
  };
  add("HxPlatformInfo", "toTable", [] { return HxPlatformInfo::current().toTable(); });
  add("HxReachability", "hostIsReachableB", HxReachability::hostIsReachableB);
  add("HxTimer", "afterDelayP", HxTimer::afterDelayP);
  add("HxZuPurgeSettings", "minimumFreeSpace", HxZuPurgeSettings::minimumFreeSpace);
  add("Json", "to_value", Json::to_value);
  add("LkDirectoryEnumerator", "files", filesBelow);
  add("LkTableArchiving", "simpleTableToChunkString", LkTableArchiving::simpleTableToChunkString);
  add("ServiceAccess", "url", [] { return ServiceAccess::current().url; });
  CoverageModules::addTo(registry);
  LkLuaDecompiler::addTo(registry);
  PromptModel::addTo(registry);
  SelfTestModules::addTo(registry);
}

}  // namespace talvo
