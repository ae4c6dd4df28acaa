/*
 * Carries out HTTP requests for other threads and reports each one as a series of messages. `send`
 * builds the request, registers an `HttpRequestSherpa` under a number in the `Worker`, and starts
 * it. The transport's events carry that number through the worker's inbox to `dispatch`, which
 * looks up the sherpa and lets it translate the event. A redirect starts the same sherpa again; a
 * result or failure closes it, which takes it out of the map. Parts of a body arrive through
 * `sendChunkP` and find their sherpa by the same number.
 */
#include "net/HxHttpClientImp.h"

#include "core/HxTimer.h"
#include "core/Inbox.h"
#include "core/LkLogging.h"
#include "core/ModuleRegistry.h"
#include "net/HttpOptions.h"
#include "net/HxHttpClientHeaderParser.h"
#include "net/HxURI.h"
#include "platform/Files.h"
#include "platform/HxHttpClientImp_native.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/HxZString.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "runtime/diagnostics/HxDiagnosticLogRingBuffer.h"
#include "runtime/workers/HxRequestDispatcher.h"

namespace talvo {

namespace {

using Transport = HxHttpClientImp_native;
using HxZString::fromZString;

// The 20th redirect is still followed, and the 21st ends the request with an error.
constexpr unsigned kRedirects = 20;

// Reasons with a fixed meaning get a translatable text, while the last two pass on the transport's
// own message. There is no default case, so a compiler can warn when a new reason isn't handled
// here.
std::string messageOf(const Transport::Failure& failure) {
  switch (failure.reason) {
    case Transport::Failure::Reason::timedOut:
      return fromZString("$$$/HttpTransport/RequestTimedOutError=The request timed out");
    case Transport::Failure::Reason::needsAuthentication:
      return fromZString("$$$/HttpTransport/AuthenticationError=Authentication needed");
    case Transport::Failure::Reason::canceled:
      return fromZString("$$$/HttpTransport/RequestCancelledError=The request was cancelled");
    case Transport::Failure::Reason::impossible:
      return fromZString(
          "$$$/HttpTransport/UnableToCreateRequestError=Unable to create request (bad url?)");
    case Transport::Failure::Reason::unreachable:
    case Transport::Failure::Reason::other:
      return failure.message;
  }
  return {};
}

/// Returns the usual name of a header, such as "ETag" for "etag", however the server writes it.
std::string usualName(std::string name) {
  bool isFirst = true;
  for (char& c : name) {
    c = static_cast<char>(isFirst ? std::toupper(c) : std::tolower(c));
    // A hyphen begins a new word: "content-type" becomes "Content-Type".
    isFirst = c == '-';
  }
  // These names aren't capitalized word by word. The exact form matters, because `finish` replaces
  // "WWW-Authenticate" in the table by this key.
  if (name == "Etag") return "ETag";
  if (name == "Www-Authenticate") return "WWW-Authenticate";
  return name;
}

// Makes the table that clients get beside the body: the status as text, and the headers under
// their usual names.
Table infoOf(const HttpResponse& response) {
  Table info{{"status_code", std::to_string(response.status)}};
  // Cookies are gathered apart because their header may come several times. Only a lone header is
  // split: if "a=1" and "b=2, 3" come separately, the comma belongs to the second value.
  std::vector<std::string> cookies;
  for (const auto& [name, value] : response.headers) {
    std::string usual = usualName(name);
    if (usual == "Set-Cookie") {
      cookies.push_back(value);
    } else {
      info.set(usual, value);
    }
  }
  // On some systems the transport joins all cookies in one header.
  if (cookies.size() == 1) cookies = HxHttpClientHeaderParser::splitCookies(cookies[0]);
  Table list;
  for (const std::string& cookie : cookies) list.append(cookie);
  // Without cookies the key stays absent. With one cookie the value is still a list, so clients
  // needn't tell the two forms apart.
  if (!list.empty()) info.set("Set-Cookie", list);
  return info;
}

// Masks a copy, because `finish` still hands the unmasked table to the client after logging.
Table infoForLog(const Table& info) {
  Table masked = info.copy();
  if (!info["Set-Cookie"].isAbsent()) masked.set("Set-Cookie", "***");
  if (info["Location"].isText()) masked.set("Location", urlForLog(info["Location"].text()));
  return masked;
}

/// Returns the part of the data that the options ask for. Only this part of a file is read.
SharedBytes bodyOf(const Value& data, const HttpOptions& options) {
  // Requests without data, such as a plain GET, get an empty body.
  if (data.isAbsent()) return {};
  // Offsets count from 1, so 21 skips 20 bytes. An absent offset and 0 both mean the beginning;
  // without the maximum, 0 - 1 would wrap around to a huge number.
  const uint64_t start = std::max<uint64_t>(options.offset.value_or(1), 1) - 1;
  if (options.dataFormat == HttpOptions::DataFormat::filePath) {
    auto& files = Files::current();
    const std::string path(data.text());
    auto file = files.openToRead(path);
    auto attributes = files.attributes(path);
    uint64_t size = attributes ? attributes->size : 0;
    // Without a length, the rest of the file is meant: 59 bytes from offset 50 leave 59 - 49 = 10.
    // The minimum keeps the subtraction from wrapping if the offset lies beyond the end.
    const size_t length = options.length.value_or(size - std::min(start, size));
    // The buffer isn't initialized, so its content may be used only once the read has filled all
    // of it.
    auto bytes = std::make_shared_for_overwrite<char[]>(length);
    // A file that has become shorter must not arrive as if it were whole.
    if (file->read(start, {bytes.get(), length}) < length)
      throw Error("The file " + path + " has changed");
    return {{bytes.get(), length}, bytes};
  }
  SharedBytes all =
      data.isText() ? SharedBytes(std::string(data.text())) : data.as<DataBlob>()->bytes();
  // `substr` throws if it starts beyond the end, so the start is limited to the size, which gives
  // an empty part instead.
  std::string_view part = all.view().substr(std::min<uint64_t>(start, all.view().size()));
  return {part.substr(0, options.length.value_or(part.npos)), std::make_shared<SharedBytes>(all)};
}

class HttpRequestSherpa;

/// An event of the transport, and the number of the request that it belongs to.
struct TransportEvent {
  // A number instead of a reference, so that an event can arrive after its request has ended.
  uint64_t sherpa;
  Transport::Event event;
};

// Holds what the requests of one universe share: the transport, the inbox for its events, and the
// open requests.
struct Worker final : ModuleState {
  explicit Worker(Universe& universe)
      : transport(universe.process().platform<Transport>()), inbox("HxHttpClientImp", dispatch) {
    HxDiagnosticLog::addLogSectionFunc([this, name = universe.name()] {
      return LogSection{.name = "HTTP Client Imp: " + name,
                        .id = "HxHttpClientImp",
                        .weight = 401,
                        .body = Table{{"counts", Table::list(counts.visualize("boxAndWhisker"))},
                                      {"timings", Table::list(timings.visualize("boxAndWhisker"))}},
                        .outputForAutomation = true};
    });
  }
  static Worker& current() { return Universe::current().state<Worker>(); }
  // Defined after `HttpRequestSherpa`, whose methods it calls.
  static void dispatch(TransportEvent event);
  void releaseObjects() override { sherpas.clear(); }

  Transport& transport;
  Inbox<TransportEvent> inbox;
  // Has the requests that are still open. `send` adds them and `onClose` removes them, so a
  // missing number means that the request has ended.
  std::map<uint64_t, Ref<HttpRequestSherpa>> sherpas;
  // Only counts up, beginning with 1, so a late event can't reach a newer request by a number used
  // twice.
  uint64_t lastSherpa = 0;
  const std::string userAgent = HxHttpClientImp::userAgent(HxPlatformInfo::current());

  Log& log = LkLogging::log("HxHttpClientImp");
  // Gets 1 when a request is created and -1 when it closes, so the sum is the number of open
  // requests.
  HxDiagnosticLogRingBuffer counts{{.titles = {"GET", "PUT"}, .accumulate = true}};
  HxDiagnosticLogRingBuffer timings{{.titles = {"GET", "PUT"}}};
};

/// Sends a request, follows its redirects, and reports its progress and result to the client.
class HttpRequestSherpa final : public Closeable {
 public:
  HttpRequestSherpa(HttpRequest request, HttpOptions options)
      : number_(++worker_.lastSherpa),
        request_(std::move(request)),
        origin_(originOf(request_.url)),
        options_(std::move(options)),
        hasBody_(!request_.body.view().empty()) {
    // Closing the messages also closes this sherpa. `fail` and `finish` rely on this to have
    // `onClose` clean up.
    messages_->addCloseTarget(this);
    addTo(worker_.counts, 1);
  }
  std::string_view className() const noexcept override { return "HttpRequestSherpa"; }
  uint64_t number() const noexcept { return number_; }
  Event messagesE() const { return messages_; }

  void send() {
    // Holds the inbox's sender and the number but not the sherpa, so the transport may still call
    // it after the request has closed.
    auto post = [send = worker_.inbox.sender(), number = number_](Transport::Event event) {
      send({number, std::move(event)});
    };
    // Only web servers are allowed. Other URLs could make the app read files, for example.
    if (originOf(request_.url).empty())
      return post(Transport::Failure{.reason = Transport::Failure::Reason::impossible});
    // Each redirect comes through here again and gets the full timeout anew. The request is kept
    // as a member because a redirect changes it and sends it once more.
    running_ = worker_.transport.getOrPut(request_,
                                          {.timeout = options_.timeout.value_or(60),
                                           .wantDownloadProgress = options_.wantDownloadProgress},
                                          post);
  }

  Promise<std::string> uploadChunkP(uint64_t number, const Value& chunk) {
    // The chunk is sent whole, with default options, since the client has already cut it out of
    // the body. The resolver can be stored after this call because the transport's answer comes by
    // way of the inbox.
    worker_.transport.uploadChunk(running_, number, bodyOf(chunk, {}));
    auto [promise, resolver] = LkPromises::promiseP();
    chunks_.insert_or_assign(number, resolver);
    return Promise<std::string>(promise);
  }

  // Progress and chunk events leave the request open. A failure ends it, and so does a response
  // unless it is a redirect that gets followed.
  void handleEvent(const Transport::Event& event) {
    if (auto* progress = std::get_if<Transport::Progress>(&event)) {
      messages_->post({"progress", progress->received, progress->total});
    } else if (auto* failure = std::get_if<Transport::Failure>(&event)) {
      // Just these three reasons have a code that clients can compare. Otherwise the details stay
      // absent.
      Value code;
      if (failure->reason == Transport::Failure::Reason::timedOut) code = "hx_err_timeout";
      if (failure->reason == Transport::Failure::Reason::canceled) code = "hx_err_canceled";
      if (failure->reason == Transport::Failure::Reason::unreachable) code = "hx_err_unreachable";
      fail(messageOf(*failure), code.isText() ? Value(Table{{"errorCodeString", code}}) : Value());
    } else if (auto* wanted = std::get_if<Transport::ChunkRequest>(&event)) {
      messages_->post(
          {"chunkrequest", number_,
           Table{{"number", wanted->number}, {"start", wanted->start}, {"size", wanted->size}}});
    } else if (auto* sent = std::get_if<Transport::ChunkDone>(&event)) {
      // Taking the resolver out means that a chunk is resolved once; a number that isn't waiting
      // is ignored.
      if (auto chunk = chunks_.extract(sent->number))
        chunk.mapped()->resolve(Outcome::data("done"));
    } else {
      // `std::get` throws for any other alternative, so a new kind of event needs its own branch
      // above.
      const auto& response = std::get<HttpResponse>(event);
      if (!followRedirect(response)) finish(response);
    }
  }

 protected:
  // Runs after a result as well as after a cancellation. The entry is erased last, as the map may
  // hold the last reference to this sherpa.
  void onClose() override {
    addTo(worker_.counts, -1);
    addTo(worker_.timings, HxTimer::now() - created_);
    running_ = nullptr;
    chunks_.clear();
    worker_.sherpas.erase(number_);
  }

 private:
  // The column depends on whether there is a body, not on the method: a POST with a body counts
  // under "PUT".
  void addTo(HxDiagnosticLogRingBuffer& buffer, double value) const {
    buffer.add({hasBody_ ? 0 : value, hasBody_ ? value : 0});
  }

  void fail(std::string_view message, const Value& details = {}) {
    messages_->post({"result", "error", message, {}, details});
    messages_->close();
  }

  // Returns whether the response has been dealt with, which includes the failure after too many
  // redirects. On false, the caller must deliver it.
  bool followRedirect(const HttpResponse& response) {
    const int status = response.status;
    const std::string* location = response.headers.find("Location");
    const bool isRedirect = (status >= 301 && status <= 303) || status == 307 || status == 308;
    if (!isRedirect || !location || !options_.followRedirects) return false;
    if (++redirects_ > kRedirects) {
      fail(
          fromZString("$$$/HttpTransport/TooMuchRedirectionError=The request failed because it "
                      "redirected too many times"));
      return true;
    }
    // Resolves relative targets: "b" seen from "/a" leads to "/b".
    std::string target = HxURI::resolve(request_.url, *location);
    // The user's token is meant only for the server that the request was made to.
    if (originOf(target) != originOf(request_.url)) request_.headers.remove("Authorization");
    // Replaced only now, because the resolution and the comparison of origins above need the
    // former address. A token removed there stays removed for later redirects.
    request_.url = std::move(target);
    // 303 turns everything but HEAD into a GET, while 301 and 302 do so only for POST. After 307
    // and 308, the method and body stay: a POST is posted again.
    if ((status == 303 && request_.method != "HEAD") ||
        (status < 303 && request_.method == "POST")) {
      request_.method = "GET";
      request_.body = {};
      request_.headers.remove("Content-Type");
    }
    send();
    return true;
  }

  void finish(const HttpResponse& response) {
    Table info = infoOf(response);
    // Only the server that the request was made to may say where the user's tokens are renewed.
    if (originOf(request_.url) != origin_) info.set("WWW-Authenticate", {});
    auto body = make<DataBlob>(response.body);
    // The level is checked first so that the body is turned into text only if it will be logged.
    if (response.status >= 400 && worker_.log.level() <= Log::Level::INFO)
      worker_.log.info("HTTP error on %s: \n\n%s\n\n%s", urlForLog(request_.url), infoForLog(info),
                       body->toText());
    // Data wins if both options are set. A redirect that isn't followed also counts as data, since
    // its status is below 400.
    if (response.status < 400 || options_.returnHttpErrorsAsData) {
      messages_->post({"result", "data", body, info});
    } else if (options_.returnHttpErrorsAsStatusCode) {
      messages_->post({"result", "error", info["status_code"]});
    } else {
      messages_->post({"result", "error", body, info});
    }
    messages_->close();
  }

  // Members are initialized in the order of their declaration: `number_` needs `worker_`, and both
  // `origin_` and `hasBody_` read `request_`.
  Worker& worker_ = Worker::current();
  const uint64_t number_;
  HttpRequest request_;
  const std::string origin_;  // before any redirect
  const HttpOptions options_;
  // Fixed at the start, because a redirect can empty the body and the count must be taken back
  // from the same column.
  const bool hasBody_;
  const double created_ = HxTimer::now();
  const SourceEvent messages_ = LkReactive::sourceE();
  std::shared_ptr<void> running_;
  std::map<uint64_t, Ref<LkPromiseResolver>> chunks_;  // being sent, by number
  unsigned redirects_ = 0;
};

// Holds its own reference to the sherpa during the call, because handling the last event erases
// the entry in the map.
void Worker::dispatch(TransportEvent event) {
  auto& sherpas = current().sherpas;
  // Events of a request that was canceled meanwhile are ignored.
  if (auto found = sherpas.find(event.sherpa); found != sherpas.end())
    Ref(found->second)->handleEvent(event.event);
}

/// Returns whether a text could end a header, and so begin another header or the body.
bool breaksLine(std::string_view text) {
  // The length is given because a view of a plain literal would end before the zero character.
  return text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos;
}

Event send(std::string_view url, HttpOptions options, const Value& data) {
  Worker& worker = Worker::current();
  HttpHeaders headers;
  for (const auto& [name, value] : options.requestHeaders) {
    // Such a header is left out as a whole, and the request goes on without it.
    if (breaksLine(name) || breaksLine(value)) {
      worker.log.warn("Leaving out the header %s, which has several lines", name);
    } else {
      headers.add(name, value);
    }
  }
  if (!headers.find("User-Agent")) headers.add("User-Agent", worker.userAgent);
  // Otherwise a proxy could repeat an earlier response, which hides all changes since, or was meant
  // for another user.
  if (!headers.find("Cache-Control")) headers.add("Cache-Control", "no-cache");
  // Reads a file's part right here, so an error in reading is thrown before a sherpa exists. The
  // options are still needed below and are moved only into the sherpa.
  HttpRequest request{.method = options.requestMethod.empty() ? "GET" : options.requestMethod,
                      .url = std::string(url),
                      .headers = std::move(headers),
                      .body = bodyOf(data, options)};
  worker.log.debug("getOrPut( url = %s, options = %s )", urlForLog(url), options.toLog());
  auto sherpa = make<HttpRequestSherpa>(std::move(request), std::move(options));
  // Must come before sending, because `dispatch` ignores events whose number isn't in the map. The
  // map also keeps the sherpa alive after this function returns.
  worker.sherpas.emplace(sherpa->number(), sherpa);
  sherpa->send();
  return sherpa->messagesE();
}

Promise<std::string> sendChunkP(uint64_t request, uint64_t number, const Value& chunk) {
  Worker& worker = Worker::current();
  worker.log.debug("uploadChunk( request = %s )", request);
  auto sherpa = worker.sherpas.find(request);
  // The request may fail or be canceled while the client is still preparing the chunk, so this is
  // an ordinary outcome.
  if (sherpa == worker.sherpas.end()) return Outcome::error("The request has ended");
  return sherpa->second->uploadChunkP(number, chunk);
}

/// Returns the build as a version that begins with two numbers and a dot.
std::string versionOf(std::string build) {
  // Returns the index after the digits that begin at `start`, or the size if nothing else follows,
  // even for a start beyond the end.
  auto endOfDigits = [&](size_t start) {
    return std::min(build.find_first_not_of("0123456789", start), build.size());
  };
  size_t major = endOfDigits(0);
  if (major == 0) return "0.0." + build;
  size_t minor = endOfDigits(major + 1);
  // At the end of the text, `build[major]` is the zero character, so "7" becomes "7.0.0" and "7b"
  // becomes "7.0.0b".
  if (build[major] != '.' || minor == major + 1) return build.insert(major, ".0.0");
  // "1.2b" becomes "1.2.0b", while "1.2.3" already has its second dot and stays.
  return build[minor] == '.' ? build : build.insert(minor, ".0");
}

}  // namespace

std::string HxHttpClientImp::userAgent(const HxPlatformInfo& platform) {
  std::string name =
      platform.userAgentAppName.value_or(platform.appName.value_or("Tanbury Foundation Client"));
  // Without a build, ".Dev" marks the app's version. If that is missing too, the result is
  // "0.0.Dev".
  std::string build = platform.build.value_or(platform.appVersion.value_or("0.0") + ".Dev");
  // The order decides if several flags are set: WinRT is tested before Windows, and iOS before
  // Mac.
  std::string system = platform.isiOS       ? "iOS"
                       : platform.isMac     ? "OSX"
                       : platform.isWinRT   ? "WInRT"
                       : platform.isWindows ? "Windows"
                       : platform.isAndroid ? "Android"
                                            : "Unknown";
  return name + "(" + versionOf(build) + ";" + platform.deviceManufacturer.value_or("Unknown") +
         ";" + platform.getDeviceModel() + ";" + system + ";" +
         platform.osVersion.value_or("?.?.?") + ")";
}

void HxHttpClientImp::addTo(ModuleRegistry& registry) {
  registry.add("HxHttpClientImp", [](Module&) {
    HxRequestDispatcher::onMessage(getOrPut, send);
    HxRequestDispatcher::onMessage(uploadChunk, sendChunkP);
  });
}

}  // namespace talvo
