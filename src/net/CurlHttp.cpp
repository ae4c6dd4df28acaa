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
// A download continues on another connection if its connection breaks off or is silent.
constexpr double kSilence = 0.25;  // how long it may be silent, as a part of the request's timeout
constexpr double kPause = 1;       // seconds until the next connection, after a short silence
constexpr double kPatience = 600;  // seconds that the network may be gone, for a large download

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
  double connectedAt = 0;             // when the latest connection was begun
  std::optional<double> continuesAt;  // set while there is no connection

  CURL* easy() const noexcept { return easy_; }
  double timesOutAt() const noexcept {
    return lastActivityAt_ +
           (file_ && firstResponse_ && known_ == 0 ? kPatience : options_.timeout);
  }
  /// When the connection has been silent for so long that another one should be tried.
  double isSilentAt() const noexcept {
    return std::max(lastActivityAt_, connectedAt) + options_.timeout * kSilence;
  }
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
    setHeaders(request_.headers);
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

  /// Returns the result of a connection that has ended. `code` is curl's result, which may be
  /// success even though the response is incomplete.
  CURLcode resultOf(CURLcode code) {
    if (code == CURLE_OK && areHeadersComplete_) (void)findRest();  // if there was no body
    // If a connection breaks within the headers, curl reports a complete response without a body.
    const bool isWhole = areHeadersComplete_ && (!firstResponse_ || received_ == fullSize_);
    return code == CURLE_OK && !isWhole ? CURLE_PARTIAL_FILE : code;
  }

  /// Whether the request is a download that can continue on another connection. This needs an ETag,
  /// with which the server can tell whether the rest still belongs to the same file.
  bool canContinue() const {
    if (received_ == 0 || !problem_.empty() || request_.method != "GET" ||
        request_.headers.find("Range"))
      return false;
    if (known_ > 0) return false;  // or else it might never get beyond what has arrived
    if (firstResponse_) return true;
    const HttpResponse begun = responseWithoutBody();
    // A Range of a compressed response would count its compressed bytes.
    return begun.status == 200 && announcedSize() > 0 && begun.headers["ETag"].starts_with('"') &&
           !begun.headers.find("Content-Encoding");
  }
  /// Schedules another connection, which requests only the rest. Must not be called during a
  /// connection.
  void askForRest() {
    if (!firstResponse_) {
      firstResponse_ = responseWithoutBody();
      fullSize_ = announcedSize();
    }
    HttpHeaders headers = request_.headers;
    headers.add("Range", "bytes=" + std::to_string(received_) + "-");
    headers.add("If-Range", std::string(firstResponse_->headers["ETag"]));
    setHeaders(headers);
    set(CURLOPT_FRESH_CONNECT, 1L);  // idle ones are silent too if the device has changed networks
    isRestChecked_ = false;
    continuesAt = now() + std::max(kPause, (now() - lastActivityAt_) / 10);
  }

  void finish(CURLcode code) {
    using enum Failure::Reason;
    try {
      if (code == CURLE_OK) return report(response());
    } catch (const Error& error) {
      problem_ = error.message();
    }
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
  template <class T>
  void set(CURLoption option, T value) {
    curl_easy_setopt(easy_, option, value);
  }
  void addHeader(const std::string& line) { headers_ = curl_slist_append(headers_, line.c_str()); }
  void setHeaders(const HttpHeaders& headers) {
    curl_slist_free_all(std::exchange(headers_, nullptr));
    for (const auto& [name, value] : headers)
      addHeader(name + (value.empty() ? ";" : ": " + value));
    addHeader("Expect:");  // or else curl waits for the server's consent before it sends
    set(CURLOPT_HTTPHEADER, headers_);
  }

  size_t read(char* room, size_t count) {
    lastActivityAt_ = now();
    std::string_view rest = request_.body.view().substr(sent_);
    count = std::min(count, rest.size());
    std::memcpy(room, rest.data(), count);
    sent_ += count;
    return count;
  }

  void receiveHeader(std::string_view line) {
    // When a download continues, only new bytes of the file count as activity.
    if (!firstResponse_) lastActivityAt_ = now();
    if (line.starts_with("HTTP/")) {  // perhaps after one of "100 Continue", or a proxy's
      head_.clear();
      areHeadersComplete_ = false;
    }
    areHeadersComplete_ = areHeadersComplete_ || line == "\r\n" || line == "\n";
    head_ += line;
  }

  bool receive(std::string_view bytes) {
    if (!findRest()) return false;
    lastActivityAt_ = now();
    const size_t known = std::min(known_, bytes.size());
    known_ -= known;
    bytes.remove_prefix(known);
    if (bytes.size() > options_.most - received_) {
      problem_ = "The response is too large";
      return false;
    }
    try {
      if (!file_ && body_.size() + bytes.size() > kLargest) {
        file_ = makeFile();
        file_->write(std::exchange(body_, {}));
      }
      if (file_) {
        file_->write(bytes);
      } else {
        body_ += bytes;
      }
    } catch (const Error& error) {
      problem_ = error.message();
      return false;
    }
    received_ += bytes.size();
    reportProgress();
    return true;
  }

  /// Finds the rest of the file in the response to `askForRest`. Returns false if it isn't there.
  /// The ETag is compared too, because some servers ignore If-Range and send the rest of a file
  /// that was replaced meanwhile. Does nothing if the download hasn't broken off, or if this was
  /// called before for the response.
  bool findRest() {
    if (!firstResponse_ || std::exchange(isRestChecked_, true)) return true;
    const HttpResponse response = responseWithoutBody();
    const int status = response.status;
    // A busy server may send the rest later.
    if (status / 100 == 5 || status == 408 || status == 429) return false;
    if (status / 100 == 4 && status != 416) {
      // The server refuses the file, perhaps because the user's token has expired. The caller gets
      // this response.
      firstResponse_.reset();
      file_.reset();
      body_.clear();
      received_ = 0;
      return true;
    }
    const std::string_view tag = response.headers["ETag"];
    const bool isSameFile = tag == firstResponse_->headers["ETag"];
    // Some servers ignore Range, and send the whole file again.
    known_ = isSameFile && status == 200 ? received_ : 0;
    if (known_ > 0 || (isSameFile && response.headers["Content-Range"].starts_with(
                                         "bytes " + std::to_string(received_) + "-")))
      return true;
    // The response may be that of a network where the user has to sign in first.
    const bool mayComeLater = tag.empty() && status != 416;
    if (!mayComeLater) problem_ = "The connection broke off, and the server doesn't send the rest";
    return false;
  }

  std::unique_ptr<File> makeFile() const {
    try {
      return files_->makeDraft(*folder_);
    } catch (const DiskError& error) {
      if (!error.is(std::errc::no_such_file_or_directory)) throw;
    }
    // Somebody has cleared the caches while the app runs. Create the folder and those above it.
    for (size_t end = 0; end != std::string::npos;) {
      end = folder_->find('/', end + 1);
      files_->makeFolder(folder_->substr(0, end));
    }
    return files_->makeDraft(*folder_);
  }

  void reportProgress() {
    const size_t total = firstResponse_ ? fullSize_ : announcedSize();
    if (!options_.wantDownloadProgress || total == 0) return;
    auto percent = static_cast<int>(received_ * 100 / total);
    if (std::exchange(reportedPercent_, percent) != percent) report(Progress{received_, total});
  }

  /// Returns the size of the body that the server has announced, or 0.
  size_t announcedSize() const {
    curl_off_t total = 0;
    curl_easy_getinfo(easy_, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &total);
    return static_cast<size_t>(std::max<curl_off_t>(total, 0));
  }

  HttpResponse responseWithoutBody() const {
    long status = 0;
    curl_easy_getinfo(easy_, CURLINFO_RESPONSE_CODE, &status);
    return {.status = static_cast<int>(status),
            .headers = HxHttpClientHeaderParser::parseHeaderString(head_)};
  }
  HttpResponse response() {
    HttpResponse response = firstResponse_ ? *firstResponse_ : responseWithoutBody();
    response.body = file_ ? file_->map() : SharedBytes(std::move(body_));
    return response;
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
  // The response of the first connection without its body, if the download continues on another.
  std::optional<HttpResponse> firstResponse_;
  size_t fullSize_ = 0;  // of the whole body, if there is a first response
  bool isRestChecked_ = false;
  size_t known_ = 0;  // bytes that the server sends again before the rest
};

/// The thread on which all requests run.
class CurlHttp::Loop {
 public:
  Loop(std::shared_ptr<Files> files, std::string folder)
      : files_(std::move(files)), folder_(std::move(folder)) {}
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
  void wake() { curl_multi_wakeup(multi_); }

 private:
  void run() {
    while (!isEnding_) {
      begin();
      int running = 0;
      curl_multi_perform(multi_, &running);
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
      connect(*transfer);
      transfers_.emplace(transfer->easy(), std::move(transfer));
    }
    for (auto& [easy, transfer] : transfers_)
      if (transfer->continuesAt && *transfer->continuesAt <= now()) connect(*transfer);
  }
  void connect(Transfer& transfer) {
    transfer.continuesAt.reset();
    transfer.connectedAt = now();
    curl_multi_add_handle(multi_, transfer.easy());
  }
  /// Continues a download on another connection, if possible.
  bool reconnect(Transfer& transfer) {
    if (!transfer.canContinue()) return false;
    curl_multi_remove_handle(multi_, transfer.easy());
    transfer.askForRest();
    return true;
  }

  void finish() {
    int left = 0;
    while (CURLMsg* message = curl_multi_info_read(multi_, &left)) {
      if (message->msg != CURLMSG_DONE) continue;
      CURL* const easy = message->easy_handle;
      Transfer& transfer = *transfers_.at(easy);
      const CURLcode code = transfer.resultOf(message->data.result);
      if (code == CURLE_OK || !reconnect(transfer)) end(easy)->finish(code);
    }
  }

  std::shared_ptr<Transfer> end(CURL* easy) {
    curl_multi_remove_handle(multi_, easy);
    return std::move(transfers_.extract(easy).mapped());
  }

  void endTimedOut() {
    std::vector<CURL*> over;
    for (auto& [easy, transfer] : transfers_) {
      if (transfer->isCanceled || transfer->timesOutAt() <= now()) {
        over.push_back(easy);
      } else if (!transfer->continuesAt && transfer->isSilentAt() <= now()) {
        reconnect(*transfer);
      }
    }
    for (CURL* easy : over) end(easy)->report(Failure{.reason = Failure::Reason::timedOut});
  }

  /// Returns how long the thread may wait for curl until it has to look at a request, in
  /// milliseconds.
  int pollTimeout() const {
    double rest = 3600;
    for (auto& [easy, transfer] : transfers_) {
      const double silentAt = transfer->isSilentAt();
      const double next = silentAt > now() ? silentAt : transfer->timesOutAt();
      rest = std::min(rest, transfer->continuesAt.value_or(next) - now());
    }
    return std::max(static_cast<int>(rest * 1000) + 1, 0);
  }

  const std::shared_ptr<Files> files_;
  const std::string folder_;
  CURLM* const multi_ = (curl_global_init(CURL_GLOBAL_DEFAULT), curl_multi_init());
  Mutex mutex_;
  std::vector<std::shared_ptr<Transfer>> new_ GUARDED_BY(mutex_);
  std::atomic<bool> isEnding_ = false;
  std::map<CURL*, std::shared_ptr<Transfer>> transfers_;
  std::thread thread_{[this] { run(); }};
};

CurlHttp::CurlHttp(std::shared_ptr<Files> files, std::string folder)
    : loop_(std::make_unique<Loop>(std::move(files), std::move(folder))) {}
CurlHttp::~CurlHttp() = default;

std::shared_ptr<void> CurlHttp::getOrPut(HttpRequest request, Options options,
                                         std::function<void(Event)> handler) {
  auto transfer = std::make_shared<Transfer>(std::move(request), options, std::move(handler));
  loop_->add(transfer);
  return {transfer.get(), [this, transfer](void*) {
            transfer->isCanceled = true;
            loop_->wake();
          }};
}

}  // namespace talvo
