// Measures how long it takes to download a catalog of 10,000 photos to a new device, and to upload
// an original of 20 MB. Compares the download with SQLite alone, which commits as many documents
// one by one, and the upload with libcurl alone, which sends the same parts or the whole file. The
// cloud service answers over HTTP, and has its files in memory.

#include <benchmark/benchmark.h>
#include <curl/curl.h>

#include <future>

#include "accounts/AccountsModules.h"
#include "accounts/ZuAccountService.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/Format.h"
#include "core/Inbox.h"
#include "core/ModuleRegistry.h"
#include "core/Mutex.h"
#include "docstore/DocStoreModules.h"
#include "docstore/overlay/ZuDocStore.h"
#include "documents/AssetFields.h"
#include "indexstore/HxIndexStoreImp.h"
#include "net/CurlHttp.h"
#include "net/HttpServer.h"
#include "net/NetModules.h"
#include "platform/HxPlatformInfo.h"
#include "platform/HxSQLiteDatabase.h"
#include "platform/LkDeviceUtils.h"
#include "platform/linux/LinuxFiles.h"
#include "platform/linux/LinuxFolders.h"
#include "platform/linux/LinuxReachability.h"
#include "platform/linux/LinuxSystem.h"
#include "platform/linux/LinuxThreads.h"
#include "platform/sim/SimulatedDevice.h"
#include "runtime/RuntimeModules.h"
#include "service/Service.h"
#include "testing/OwnFolder.h"
#include "transfers/HxZuDownloadTask.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "transfers/ZuCentralUploadTask.h"
#include "util/LkPrefs.h"

namespace talvo {
namespace {

constexpr int kPhotos = 10'000;
constexpr size_t kOriginal = 20'000'000;

/// A process like that of the program, but with its own data folder and keychain.
class Device {
 public:
  // The order matters: first the process gets its platform objects and modules, then the service
  // starts, and only then can its URL and Ada's tokens be used to sign in. The stores come last.
  explicit Device(int photos) {
    LinuxFolders folders{
        .environment = std::getenv, .app = folder, .language = "en", .data = folder};
    auto found = std::make_shared<StandardFolders>(folders.find());
    auto files = std::make_shared<LinuxFiles>(folders.trash());
    process.provide<Files>(files);
    process.provide<StandardFolders>(found);
    process.provide<HxHttpClientImp_native>(std::make_shared<CurlHttp>(files, folder));
    process.provide<Randomness>(std::make_shared<LinuxRandomness>());
    process.provide<HxReachabilityImp>(std::make_shared<LinuxReachability>());
    process.provide<HxLocalizationUtils>(std::make_shared<LinuxLocalization>());
    process.provide<TimeZone>(std::make_shared<LinuxTimeZone>());
    process.provide<LkDeviceUtils>(std::make_shared<LkDeviceUtils>());
    process.provide<HxPlatformInfo>(std::make_shared<HxPlatformInfo>());
    process.provide<LkKeychainManager>(std::make_shared<sim::SimulatedKeychain>());
    ModuleRegistry& modules = process.modules();
    RuntimeModules::addTo(modules);
    DocStoreModules::addTo(modules);
    NetModules::addTo(modules);
    AccountsModules::addTo(modules);
    // The index has a default-constructed schema. The name must be the one that is given to
    // HxIndexStore below.
    HxIndexStoreImp::addDefinition(modules, "Nothing", [] { return HxIndexStoreSchema(); });
    // Returns only when the service's thread has set `ada`, `server` and `endService`, which the
    // next lines and the destructor read.
    startService(photos);

    LkPrefs::set("zuServerOverrideUrl", server->url());
    ZuAccountService::setCurrentUser(ada.id);
    user = ZuUser::make(ada.id);
    run(user->session().storeTokensP(ada.refreshToken, ada.accessToken));
    auto documents = make<ZuDocStore>(kCatalogId);
    store = documents;
    index = make<HxIndexStore>(documents, "Nothing");
  }
  // Closes in the reverse order of creation, as the index was made from the store. The references
  // are dropped before the universe ends, and the service ends last.
  ~Device() {
    for (Closeable* each :
         {static_cast<Closeable*>(index.get()), static_cast<Closeable*>(store.get()),
          static_cast<Closeable*>(user.get())})
      each->close();
    index = nullptr;
    store = nullptr;
    user = nullptr;
    universe.end();
    endService();
    server = nullptr;
  }

  /// Runs this thread until the promise has resolved, and returns its first value. Raises an Error
  /// if the promise fails.
  Value run(const AnyPromise& promise) {
    promise->runUntilDone();
    // Each turn runs what is due, then sleeps until the next task, a wake-up from the universe's
    // callback, or one second at most. With 0.02 s to the next task it sleeps 20 ms; with 30 s it
    // sleeps 1 s and looks again.
    for (;;) {
      universe.round();
      if (promise->isResolved()) break;
      double rest = universe.nextDue() - clock.monotonic();
      Lock lock(mutex);
      const auto end =
          std::chrono::steady_clock::now() + std::chrono::duration<double>(std::min(rest, 1.0));
      // A wake-up that came after the round but before the lock has already set `isWoken`, so the
      // thread doesn't sleep through it. The loop also covers wake-ups without a cause.
      while (!isWoken && wakeUp.waitUntil(mutex, end)) {
      }
      // Reset under the lock and before the next round, so a wake-up during that round is kept for
      // the next wait.
      isWoken = false;
    }
    if (!promise->outcome().isData()) throw Error(promise->outcome().toText());
    return promise->outcome()[0];
  }
  Table document(const std::string& id) { return run(store->docValueOnceP("asset", id)).table(); }
  // Pads with zeros to 32 digits. The service is filled with these ids and the benchmarks look
  // documents up by them, so both must use this function.
  static std::string id(int number) { return formatText("%032d", number); }

  static inline const std::string kCatalogId = std::string(32, 'c');
  // The order of the members from here on matters, as they are initialized in it: `folder` refers
  // to `ownFolder`, the process to the clock, and the universe to the process. The service's
  // folder is in shared memory, so its writes don't wait for a disk.
  const OwnFolder ownFolder, serviceFolder{"/dev/shm/bench-cloud-XXXXXX"};
  const std::string& folder = ownFolder.path;
  SystemClock clock;
  Process process{{.clock = clock, .print = [](std::string_view) {}}};
  LinuxThreads threads{process};
  // These three are declared before the universe because its callback uses them: they exist before
  // it and outlive it.
  Mutex mutex;
  Condition wakeUp;
  bool isWoken = false;
  Universe universe{process, "bench", [this] {
                      Lock lock(mutex);
                      isWoken = true;
                      wakeUp.notifyOne();
                    }};
  // Makes the universe current on this thread before the constructor's body creates objects in it.
  Universe::Entered entered{universe};

  cloud::User ada;
  std::unique_ptr<HttpServer> server;
  std::function<void()> endService;
  Ref<ZuUser> user;
  Ref<DocumentStore> store;
  Ref<HxIndexStore> index;

 private:
  /// Starts the service on its own thread, with a catalog of this many photos.
  void startService(int photos) {
    // The thread's function refers to this promise and to `photos`, which are on the caller's
    // stack. It may use them only until it has set the promise, since the caller then returns.
    std::promise<void> ready;
    threads.start(
        "cloud",
        [&] {
          Universe& here = Universe::current();
          Inbox<std::monostate> end("end", [&here](std::monostate) { here.requestEnd(); });
          endService = [send = end.sender()] { send({}); };
          auto service = make<cloud::Service>(
              cloud::Service::Options{.folder = serviceFolder.path, .recordedRequests = 0});
          ada = service->signUp("ada@example.com");
          const std::string catalog = "/v1.0/catalogs/" + kCatalogId;
          service->answer(ada.request("PUT", catalog, R"({"name":"Norway"})"));
          // Hands the requests to the service directly, not over HTTP. Ids run from 1 to `photos`,
          // so the last one is id(photos), which firstSync looks for. The notes add 400 characters
          // to each document.
          for (int i = 1; i <= photos; i++)
            service->answer(ada.request(
                "PUT", catalog + "/assets/" + id(i) + "/revisions/" + id(i),
                R"({"subtype":"jpeg","payload":{"captureDate":"2014-02-03T04:05:06","notes":")" +
                    std::string(400, 'x') + R"("}})"));
          server = std::make_unique<HttpServer>(0, service->handler());
          service->setUrl(server->url());
          // Comes last, because the waiting thread goes on at once and reads what was set above.
          ready.set_value();
        },
        nullptr);
    ready.get_future().wait();
  }
};

void firstSync(benchmark::State& state) {
  Device device(kPhotos);
  const HxZuDownloadTask::Context context{
      .docStore = device.store,
      .indexStore = device.index,
      .zuUser = device.user,
      .catalogId = Device::kCatalogId,
      .catalogUrl = ZuCatalogUrls::catalogsUrl() + "/" + Device::kCatalogId};
  // All work is in the condition: the download is called again as long as it returns true. A
  // second iteration would find the photos already there, so the benchmark is registered with one.
  for (auto _ : state)
    while (device.run(HxZuDownloadTask::downloadLatestFromZuP(context)) == true) {
    }
  // Looks at the photo that was added last, so a download that stopped early fails instead of
  // seeming fast.
  if (device.document(Device::id(kPhotos))["captureDate"].isAbsent()) throw Error("not all came");
  state.SetItemsProcessed(kPhotos);
}

void committedOneByOne(benchmark::State& state) {
  const OwnFolder folder;
  HxSQLiteDatabase database(folder.path + "/raw");
  database.exec("PRAGMA journal_mode = WAL; CREATE TABLE d( id TEXT PRIMARY KEY, rev, body )");
  auto insert = database.prepare("INSERT INTO d VALUES( ?, ?, ? )");
  const std::string body(1000, 'x');
  // There is no BEGIN, so SQLite commits each insert by itself. The ids are a primary key, so a
  // second iteration would insert duplicates; hence the single one.
  for (auto _ : state)
    for (int i = 0; i < kPhotos; i++) insert.run(Device::id(i), i, body);
  state.SetItemsProcessed(kPhotos);
}

// The number makes the contents of each original differ. Number 7 gives 3 + 1 + 20,000,000 bytes;
// the few bytes in front are left out of the reported throughput.
std::string bytesOf(int number) {
  return "\xff\xd8\xff" + std::to_string(number) + std::string(kOriginal, 'x');
}

void original(benchmark::State& state) {
  Device device(0);
  int number = 0;
  for (auto _ : state) {
    state.PauseTiming();
    const std::string id = Device::id(++number), path = device.folder + "/" + id;
    const std::string bytes = bytesOf(number);
    LinuxFiles("").openToAppend(path)->write(bytes);
    Table overlay{{"importSource", Table{{"fileSize", bytes.size()}}}};
    AssetFields::originalFilePath.set(overlay, path);
    device.run(device.store->editP("asset", id, overlay));
    // Makes one upload call for the document in the given status. run() raises an Error if it
    // fails, so the loop below can't repeat a failed upload forever.
    auto uploadOnce = [&](const std::string& status) {
      device.run(ZuCentralUploadTask::uploadP(
          {.docStore = device.store,
           .indexStore = device.index,
           .docType = "asset",
           .docId = id,
           .uploadStatus = status,
           .zuUser = device.user,
           .catalogUrl = ZuCatalogUrls::catalogsUrl() + "/" + Device::kCatalogId}));
    };
    // Sends the metadata while the clock is stopped, so that the time covers only what is left to
    // do.
    uploadOnce("notUploaded_metadataOnly");
    state.ResumeTiming();
    // The status is empty at first, so the document is read at least once. Each turn derives the
    // status from the stored document and uploads once with it, until it is "uploaded". The reads
    // between uploads count in the time.
    for (std::string status; status != "uploaded";) {
      status = ZuCatalogUploadStatus::calculateUploadStatus(device.document(id));
      if (status != "uploaded") uploadOnce(status);
    }
  }
  state.SetBytesProcessed(static_cast<int64_t>(kOriginal) * state.iterations());
}

/// Sends requests with libcurl alone. Reads only as much of a response as the next request needs.
class Libcurl {
 public:
  explicit Libcurl(const std::string& token) {
    // A header without a value makes libcurl leave it out. Otherwise it could send "Expect:
    // 100-continue" with a large body and wait for an answer before sending the body. The list
    // copies each text, so the temporary strings may go.
    for (const std::string& header : {"Authorization: Bearer " + token, std::string("Expect:"),
                                      std::string("Content-Type: image/jpeg")})
      headers_ = curl_slist_append(headers_, header.c_str());
  }
  ~Libcurl() {
    curl_slist_free_all(headers_);
    curl_easy_cleanup(curl_);
  }
  // The handle is kept between calls, so libcurl can reuse the connection. Its options stay too,
  // which is why each call sets the method, URL and body again.
  void send(const char* method, const std::string& url, std::string_view body) {
    curl_easy_setopt(curl_, CURLOPT_URL, url.c_str());
    curl_easy_setopt(curl_, CURLOPT_HTTPHEADER, headers_);
    curl_easy_setopt(curl_, CURLOPT_CUSTOMREQUEST, method);
    // libcurl doesn't copy the body, which must therefore live until the transfer returns. The
    // explicit size is needed because a part is a view into a larger text, without a zero at its
    // end.
    curl_easy_setopt(curl_, CURLOPT_POSTFIELDS, body.data());
    curl_easy_setopt(curl_, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
    // The plus sign turns the lambda into a function pointer, as curl_easy_setopt takes variable
    // arguments and can't convert it. Headers and body both use it. Returning less than `count`
    // would make libcurl abort the transfer.
    auto keep = +[](char* bytes, size_t, size_t count, std::string* kept) {
      kept->append(bytes, count);
      return count;
    };
    // The callback appends, so the previous response has to be cleared first.
    answer = head = "";
    curl_easy_setopt(curl_, CURLOPT_WRITEFUNCTION, keep);
    curl_easy_setopt(curl_, CURLOPT_WRITEDATA, &answer);
    curl_easy_setopt(curl_, CURLOPT_HEADERFUNCTION, keep);
    curl_easy_setopt(curl_, CURLOPT_HEADERDATA, &head);
    // Stays 0 if no response came, so a failed connection also raises the Error below.
    long status = 0;
    curl_easy_perform(curl_);
    curl_easy_getinfo(curl_, CURLINFO_RESPONSE_CODE, &status);
    if (status < 200 || status > 299) throw Error("Answered " + std::to_string(status));
  }
  std::string answer, head;

 private:
  CURL* const curl_ = curl_easy_init();
  curl_slist* headers_ = nullptr;
};

/// Returns the text between `before` and `after`.
std::string between(const std::string& text, std::string_view before, std::string_view after) {
  size_t begin = text.find(before) + before.size();
  return text.substr(begin, text.find(after, begin) - begin);
}

void originalByLibcurlAlone(benchmark::State& state) {
  Device device(0);
  Libcurl curl(device.ada.accessToken);
  int number = 0;
  for (auto _ : state) {
    state.PauseTiming();
    const std::string id = Device::id(++number), bytes = bytesOf(number);
    const std::string revision = ZuCatalogUrls::catalogsUrl() + "/" + Device::kCatalogId +
                                 "/assets/" + id + "/revisions/" + id;
    // Creates the revision that the original belongs to, outside the measured time.
    device.run(device.user->putP(revision, R"({"subtype":"jpeg","payload":{}})"));
    const std::string master = revision + "/master";
    state.ResumeTiming();
    if (state.range(0) == 1) {
      curl.send("PUT", master, bytes);
      continue;
    }
    // The answer to this empty request names the new upload. Its link is a path, so the server's
    // URL is put in front.
    curl.send("PUT", master + "/parts", "");
    const std::string upload =
        device.server->url() + between(curl.answer, R"("self":{"href":")", "\"");
    constexpr size_t kPart = 5 << 20;
    std::string parts;
    // Part numbers begin at 1, offsets at 0. The first two parts have 5,242,880 bytes each, and
    // the third takes the rest from 10,485,760 on: 9,514,244 of 20,000,004 bytes.
    for (int part = 1; part <= 3; part++) {
      const size_t begin = static_cast<size_t>(part - 1) * kPart;
      curl.send("PUT", upload + "/" + std::to_string(part),
                std::string_view(bytes).substr(begin, part < 3 ? kPart : bytes.npos));
      // The ETag must be taken now, since the next request clears `head`. The closing request
      // lists each part's number with its ETag.
      parts += std::string(part > 1 ? "," : "") + R"({"part_number":)" + std::to_string(part) +
               R"(,"etag":")" + between(curl.head, "ETag: \"", "\"") + "\"}";
    }
    curl.send("POST", upload, R"({"parts":[)" + parts + "]}");
  }
  state.SetBytesProcessed(static_cast<int64_t>(kOriginal) * state.iterations());
}

// Real time is used here and below because the work also waits for other threads and the disk,
// which this thread's processor time would miss.
BENCHMARK(firstSync)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(committedOneByOne)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(original)->Iterations(20)->Unit(benchmark::kMillisecond)->UseRealTime();
// With 0 the original goes in three parts, with 1 in a single request.
BENCHMARK(originalByLibcurlAlone)
    ->ArgName("whole")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(20)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace talvo

BENCHMARK_MAIN();
