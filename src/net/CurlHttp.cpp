/*
 * Runs HTTP requests on one thread with curl's multi interface. The caller's thread queues a
 * request and wakes the loop, which sets up a curl handle for it, lets curl send and receive
 * through callbacks, and takes the handle out of curl before it reports the end. Handlers run on
 * the loop's thread, so a slow one delays the other requests. The threads share the queue, which a
 * mutex guards, and two atomic flags, for canceling and for ending.
 */
#include "net/CurlHttp.h"

#include <curl/curl.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <thread>

#include "core/Mutex.h"
#include "kernel/NyUri.h"
#include "net/HxHttpClientHeaderParser.h"
#include "platform/Files.h"

namespace talvo {

namespace {

constexpr size_t kLargest = 1 << 20;  // bytes of a response that is kept in memory

double now() {
  auto sinceStart = std::chrono::steady_clock::now().time_since_epoch();
  return std::chrono::duration<double>(sinceStart).count();
}

}  // namespace

/// A running request. Only the loop's thread uses it, except for `isCanceled`.
class CurlHttp::Transfer {
 public:
  Transfer(HttpRequest request, Options options, std::function<void(Event)> handler)
      : request_(std::move(request)), options_(options), handler_(std::move(handler)) {}
  ~Transfer() {
    curl_easy_cleanup(easy_);
    curl_slist_free_all(headers_);
  }

  std::atomic<bool> isCanceled = false;

  CURL* easy() const noexcept { return easy_; }
  // Counts from the last activity, not from the start: with a timeout of 10 seconds, a download
  // may take an hour if bytes arrive often enough.
  double timesOutAt() const noexcept { return lastActivityAt_ + options_.timeout; }
  void report(Event event) const {
    if (!isCanceled) handler_(std::move(event));
  }

  void prepare(Files& files, const std::string& folder) {
    files_ = &files;
    folder_ = &folder;
    lastActivityAt_ = now();
    easy_ = curl_easy_init();
    set(CURLOPT_PRIVATE, this);
    set(CURLOPT_URL, request_.url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    // With HTTP/2, all requests to a server share one connection. When the device changes networks,
    // that connection is dead, but curl would keep using it for many minutes. With HTTP/1.1, a
    // request that is given up closes its connection.
    set(CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
    // An idle connection can die unnoticed, as when the device sleeps or changes networks. A
    // request on it would wait until its timeout.
    set(CURLOPT_MAXAGE_CONN, 3L);
    // Without this, a proxy may compress the response, and curl wouldn't decompress it.
    set(CURLOPT_ACCEPT_ENCODING, "identity");
    set(CURLOPT_ERRORBUFFER, error_);
    set(CURLOPT_NOSIGNAL, 1L);
    // Without this, ending a request waits for the answer of the name server, and so do all others.
    set(CURLOPT_QUICK_EXIT, 1L);
    if (isLocalHost(NyUri(request_.url).host())) set(CURLOPT_PROXY, "");
    set(CURLOPT_CUSTOMREQUEST, request_.method.c_str());
    const size_t size = request_.body.view().size();
    // CURLOPT_CUSTOMREQUEST changes only the word that is sent. Without CURLOPT_NOBODY, curl would
    // wait for the body that a HEAD response lacks. PUT and POST are uploads even with an empty
    // body, so that the server is told a length of 0.
    if (request_.method == "HEAD") {
      set(CURLOPT_NOBODY, 1L);
    } else if (size > 0 || request_.method == "PUT" || request_.method == "POST") {
      set(CURLOPT_UPLOAD, 1L);
      set(CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(size));
      set(CURLOPT_READDATA, this);
      set(
          CURLOPT_READFUNCTION, +[](char* room, size_t, size_t count, void* self) {
            return static_cast<Transfer*>(self)->read(room, count);
          });
      set(CURLOPT_SEEKDATA, this);
      set(
          CURLOPT_SEEKFUNCTION, +[](void* self, curl_off_t offset, int) {
            static_cast<Transfer*>(self)->sent_ = static_cast<size_t>(offset);
            return CURL_SEEKFUNC_OK;
          });
    }
    // curl takes "Name;" as a header with an empty value, while "Name:" suppresses the header,
    // which the line for Expect relies on.
    for (const auto& [name, value] : request_.headers)
      addHeader(name + (value.empty() ? ";" : ": " + value));
    addHeader("Expect:");  // or else curl waits for the server's consent before it sends
    set(CURLOPT_HTTPHEADER, headers_);
    set(CURLOPT_HEADERDATA, this);
    set(
        CURLOPT_HEADERFUNCTION, +[](char* bytes, size_t, size_t count, void* self) {
          static_cast<Transfer*>(self)->receiveHeader({bytes, count});
          return count;
        });
    set(CURLOPT_WRITEDATA, this);
    set(
        CURLOPT_WRITEFUNCTION, +[](char* bytes, size_t, size_t count, void* self) {
          return static_cast<Transfer*>(self)->receive({bytes, count}) ? count : 0;
        });
  }

  void finish(CURLcode code) {
    using enum Failure::Reason;
    // If a connection breaks within the headers, curl reports a complete response without a body.
    if (code == CURLE_OK && !areHeadersComplete_) code = CURLE_PARTIAL_FILE;
    try {
      if (code == CURLE_OK) return report(response());
    } catch (const Error& error) {
      problem_ = error.message();
    }
    // This is the proxy's answer to CONNECT, so a 407 shows up here for tunneled requests such as
    // https. For plain http, it is an ordinary response.
    long proxyStatus = 0;
    curl_easy_getinfo(easy_, CURLINFO_HTTP_CONNECTCODE, &proxyStatus);
    bool isImpossible = code == CURLE_URL_MALFORMAT || code == CURLE_UNSUPPORTED_PROTOCOL;
    bool isUnreachable = code == CURLE_COULDNT_CONNECT || code == CURLE_COULDNT_RESOLVE_HOST ||
                         code == CURLE_COULDNT_RESOLVE_PROXY;
    std::string message = !problem_.empty() ? problem_
                          : error_[0]       ? error_
                                            : curl_easy_strerror(code);
    report(Failure{isImpossible         ? impossible
                   : proxyStatus == 407 ? needsAuthentication
                   : isUnreachable      ? unreachable
                                        : other,
                   std::move(message)});
  }

 private:
  // A variadic C function can't convert the argument, so T must be just what curl reads: 1L
  // instead of 1, curl_off_t for sizes, and a function pointer, hence the + before the lambdas.
  template <class T>
  void set(CURLoption option, T value) {
    curl_easy_setopt(easy_, option, value);
  }
  void addHeader(const std::string& line) { headers_ = curl_slist_append(headers_, line.c_str()); }

  size_t read(char* room, size_t count) {
    lastActivityAt_ = now();
    std::string_view rest = request_.body.view().substr(sent_);
    count = std::min(count, rest.size());
    std::memcpy(room, rest.data(), count);
    sent_ += count;
    return count;
  }

  void receiveHeader(std::string_view line) {
    lastActivityAt_ = now();
    if (line.starts_with("HTTP/")) {  // perhaps after one of "100 Continue", or a proxy's
      head_.clear();
      areHeadersComplete_ = false;
    }
    // Stays true once the blank line has come. With a 100 Continue before a 200, it turns true,
    // then false at the second status line, then true again, so finish() judges the last block.
    areHeadersComplete_ = areHeadersComplete_ || line == "\r\n" || line == "\n";
    head_ += line;
  }

  bool receive(std::string_view bytes) {
    lastActivityAt_ = now();
    // received_ never exceeds the limit, so the subtraction can't wrap around, whereas a sum
    // could. With a limit of 1000 and 600 received, 400 more bytes pass and 401 don't.
    if (bytes.size() > options_.most - received_) {
      problem_ = "The response is too large";
      return false;
    }
    try {
      // Exactly 1,048,576 bytes still stay in memory; one more moves the body to a file. What was
      // gathered is written first to keep the order, and body_ stays empty from then on.
      if (!file_ && body_.size() + bytes.size() > kLargest) {
        file_ = files_->makeDraft(*folder_);
        file_->write(std::exchange(body_, {}));
      }
      if (file_) {
        file_->write(bytes);
      } else {
        body_ += bytes;
      }
    } catch (const Error& error) {
      // An exception mustn't pass through curl's C code, so it becomes a message and a result that
      // stops curl.
      problem_ = error.message();
      return false;
    }
    received_ += bytes.size();
    reportProgress();
    return true;
  }

  void reportProgress() {
    curl_off_t total = 0;
    curl_easy_getinfo(easy_, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &total);
    if (!options_.wantDownloadProgress || total <= 0) return;
    // Reports only when the whole percentage changes. Of 20,000,000 bytes, 199,999 are still 0
    // percent, which equals the initial value, and 200,000 are the first that can be reported.
    auto percent = static_cast<int>(received_ * 100 / static_cast<size_t>(total));
    if (std::exchange(reportedPercent_, percent) != percent)
      report(Progress{received_, static_cast<size_t>(total)});
  }

  HttpResponse response() {
    long status = 0;
    curl_easy_getinfo(easy_, CURLINFO_RESPONSE_CODE, &status);
    return {.status = static_cast<int>(status),
            .headers = HxHttpClientHeaderParser::parseHeaderString(head_),
            .body = file_ ? file_->map() : SharedBytes(std::move(body_))};
  }

  const HttpRequest request_;
  const Options options_;
  const std::function<void(Event)> handler_;

  Files* files_ = nullptr;
  const std::string* folder_ = nullptr;
  CURL* easy_ = nullptr;
  curl_slist* headers_ = nullptr;
  char error_[CURL_ERROR_SIZE] = "";
  std::string problem_;  // an error of ours, not of curl's
  double lastActivityAt_ = 0;
  size_t sent_ = 0;
  std::string head_;
  bool areHeadersComplete_ = false;
  std::string body_;
  std::unique_ptr<File> file_;  // for a large body
  size_t received_ = 0;
  int reportedPercent_ = 0;
};

/// The thread on which all requests run.
class CurlHttp::Loop {
 public:
  Loop(std::shared_ptr<Files> files, std::string folder)
      : files_(std::move(files)), folder_(std::move(folder)) {}
  // The flag is set before the wake-up, so that the loop sees it when the poll returns. curl's
  // handle must outlive the thread that uses it.
  ~Loop() {
    isEnding_ = true;
    wake();
    thread_.join();
    curl_multi_cleanup(multi_);
  }

  void add(std::shared_ptr<Transfer> transfer) {
    {
      Lock lock(mutex_);
      new_.push_back(std::move(transfer));
    }
    wake();
  }
  // Works from other threads, and also between two polls: the next poll then returns at once, so
  // no wake-up is lost.
  void wake() { curl_multi_wakeup(multi_); }

 private:
  void run() {
    while (!isEnding_) {
      begin();
      int running = 0;
      curl_multi_perform(multi_, &running);
      // Precedes endTimedOut() so that a request that is complete at its deadline counts as
      // answered.
      finish();
      endTimedOut();
      curl_multi_poll(multi_, nullptr, 0, pollTimeout(), nullptr);
    }
    for (auto& [easy, transfer] : transfers_) {
      curl_multi_remove_handle(multi_, easy);
      transfer->report(Failure{.reason = Failure::Reason::canceled});
    }
    transfers_.clear();
  }

  void begin() {
    Lock lock(mutex_);
    auto beginning = std::exchange(new_, {});
    lock.unlock();
    for (auto& transfer : beginning) {
      if (transfer->isCanceled) continue;
      transfer->prepare(*files_, folder_);
      curl_multi_add_handle(multi_, transfer->easy());
      transfers_.emplace(transfer->easy(), std::move(transfer));
    }
  }

  void finish() {
    int left = 0;
    while (CURLMsg* message = curl_multi_info_read(multi_, &left)) {
      if (message->msg != CURLMSG_DONE) continue;
      // Read before end(), as removing the handle invalidates the message.
      const CURLcode code = message->data.result;
      end(message->easy_handle)->finish(code);
    }
  }

  // `easy` must be in transfers_. The caller takes over the loop's reference, which keeps the
  // transfer alive while it reports.
  std::shared_ptr<Transfer> end(CURL* easy) {
    curl_multi_remove_handle(multi_, easy);
    return std::move(transfers_.extract(easy).mapped());
  }

  void endTimedOut() {
    // Collected first because end() erases from the map that is being iterated over. Canceled
    // requests end here too, but report() swallows their event.
    std::vector<CURL*> over;
    for (auto& [easy, transfer] : transfers_)
      if (transfer->isCanceled || transfer->timesOutAt() <= now()) over.push_back(easy);
    for (CURL* easy : over) end(easy)->report(Failure{.reason = Failure::Reason::timedOut});
  }

  /// Returns how long the thread may wait for curl until the next request times out, in
  /// milliseconds.
  int pollTimeout() const {
    double rest = 3600;
    for (auto& [easy, transfer] : transfers_) rest = std::min(rest, transfer->timesOutAt() - now());
    // Rounds up, lest the loop spin during the last fraction of a millisecond: 0.4995 seconds
    // become 500. If a deadline has passed, curl must not get a negative number.
    return std::max(static_cast<int>(rest * 1000) + 1, 0);
  }

  const std::shared_ptr<Files> files_;
  const std::string folder_;
  CURLM* const multi_ = (curl_global_init(CURL_GLOBAL_DEFAULT), curl_multi_init());
  Mutex mutex_;
  std::vector<std::shared_ptr<Transfer>> new_ GUARDED_BY(mutex_);
  std::atomic<bool> isEnding_ = false;
  std::map<CURL*, std::shared_ptr<Transfer>> transfers_;
  // Must stay the last member: the thread starts here and uses the others at once.
  std::thread thread_{[this] { run(); }};
};

CurlHttp::CurlHttp(std::shared_ptr<Files> files, std::string folder)
    : loop_(std::make_unique<Loop>(std::move(files), std::move(folder))) {}
CurlHttp::~CurlHttp() = default;

std::shared_ptr<void> CurlHttp::getOrPut(HttpRequest request, Options options,
                                         std::function<void(Event)> handler) {
  auto transfer = std::make_shared<Transfer>(std::move(request), options, std::move(handler));
  loop_->add(transfer);
  // Letting go of this pointer cancels the request, or does nothing if it is over. The deleter
  // uses loop_, so the pointer must be released before this object is destroyed.
  return {transfer.get(), [this, transfer](void*) {
            transfer->isCanceled = true;
            loop_->wake();
          }};
}

}  // namespace talvo
