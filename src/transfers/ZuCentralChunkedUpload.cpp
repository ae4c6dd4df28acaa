/*
 * Drives an upload in parts as a state machine whose state is stored in the asset. Call::runP
 * reads that state, picks at most one request, and records the outcome as an overlay that the next
 * call reads: start, parts, finish, then polling until the master is there. A passing error
 * changes nothing, so the request is repeated. A refusal after the start sets a restart flag,
 * which leads to a cancellation, a reset and a new start. Refusals are remembered outside the
 * asset and delay only the start.
 */
#include "transfers/ZuCentralChunkedUpload.h"

#include <algorithm>
#include <charconv>
#include <map>

#include "accounts/ServiceAnswer.h"
#include "core/Format.h"
#include "core/HxTimer.h"
#include "core/LkTableUtils.h"
#include "net/HxURI.h"
#include "runtime/HxCapabilities.h"
#include "runtime/diagnostics/HxLogger.h"
#include "transfers/ZuCentralUploadUtils.h"
#include "util/LkFileUtils.h"
#include "util/LkJsonDecoder.h"
#include "util/LkJsonEncoder.h"

namespace talvo {

using LkTableUtils::derefOpt;

namespace {

// 5 * 1,048,576 = 5,242,880 bytes.
constexpr uint64_t kFiveMegabytes = 5 << 20;

// The state of the upload, as the asset stores it.
constexpr Field<bool> kRestart{"_localOnly", "chunkedUpload", "restart"};
// Its presence means that the service has accepted the start. Removing it, as a restart does,
// makes the parts unsendable.
constexpr Field<std::string_view> kPartTemplate{"_localOnly", "chunkedUpload", "part_template"};
// Serves two requests: POST joins the parts, DELETE cancels the upload.
constexpr Field<std::string_view> kFinishHref{"_localOnly", "chunkedUpload", "finish_href"};
// Keyed by part number from 1 without gaps, because the length of the table gives the next number.
// Each entry has the part's ETag and the position where the next part starts.
constexpr Field<Table> kParts{"_localOnly", "chunkedUpload", "parts"};
constexpr Field<double> kFileSize{"importSource", "fileSize"};

/// The photos whose uploads the service has refused, and when to begin them again. The first retry
/// follows at once, since the cause may be temporary. After that the pauses grow, up to an hour,
/// because each retry sends the whole file.
class Refusals final : public ModuleState {
 public:
  static Refusals& current() { return Universe::current().state<Refusals>(); }

  void add(const std::string& photo) {
    constexpr double kMinute = 60, kHour = 3600;
    // The first refusal inserts a pause of length 0. Later ones double it within the limits: 60,
    // 120, 240 and so on to 1920, then 3600 seconds, since 3840 is over the hour.
    auto [found, isFirst] = pauses_.try_emplace(photo);
    Pause& pause = found->second;
    pause.begunAt = HxTimer::now();
    if (!isFirst) pause.length = std::clamp(2 * pause.length, kMinute, kHour);
  }
  void remove(const std::string& photo) { pauses_.erase(photo); }
  bool isPausing(const std::string& photo) const {
    auto found = pauses_.find(photo);
    // The comparison is strict, so a pause of length 0 is over at once.
    return found != pauses_.end() && HxTimer::now() < found->second.begunAt + found->second.length;
  }

 private:
  struct Pause {
    double length = 0;
    double begunAt = 0;
  };
  std::map<std::string, Pause> pauses_;
};

/// One call of `doChunkedUploadP`. It sends the next request and records its result in the asset.
class Call final : public Object {
 public:
  Call(Ref<Upload> upload, std::string masterUrl, HttpOptions options, std::string path)
      : upload_(std::move(upload)),
        masterUrl_(std::move(masterUrl)),
        options_(std::move(options)),
        path_(std::move(path)) {}
  std::string_view className() const noexcept override { return "ZuCentralChunkedUpload"; }

  // The order of the checks matters. A changed file outranks everything, and the restart flag
  // comes before the assembly address, which a restart leaves in the asset. Returns true only by
  // way of pollP.
  Promise<bool> runP() {
    const Table& asset = upload_->document;
    const auto attributes = LkFileUtils::fileAttributesAtPath(path_);
    if (!attributes) return Outcome::error("The file " + path_ + " can't be read");
    const auto size = attributes->fileSize;
    // Parts of two versions of a file must not be joined. The new size is recorded together with
    // the restart flag, so the next call passes this check and goes on to cancel. This isn't
    // counted as a refusal, so no pause follows.
    if (kFileSize.in(asset) != static_cast<double>(size)) {
      Table overlay;
      kFileSize.set(overlay, static_cast<double>(size));
      return restartP("The file has another size now", overlay);
    }
    // Without a finish link there is nothing to send the cancellation to, so the state is dropped
    // at once.
    if (kRestart.in(asset) == true) return kFinishHref.in(asset) ? abortP() : resetP();
    if (AssetFields::assemblyUrl.in(asset)) return pollP();
    if (!kPartTemplate.in(asset)) return startP();

    const Table parts = kParts.in(asset).value_or(Table());
    const Value last = derefOpt(parts, parts.length(), "nextPartStart");
    // Positions count from 1, so the first part starts at 1 and not at 0.
    const uint64_t start = last.isNumber() ? static_cast<uint64_t>(last.number()) : 1;
    // After the last part, start is size + 1 and the rest is 0. The minimum keeps the unsigned
    // subtraction from wrapping if a recorded position lies further on.
    const uint64_t rest = size + 1 - std::min(start, size + 1);
    const uint64_t partSize = ZuCentralChunkedUpload::minSizeForChunking();
    if (rest > 0)
      return sendPartP(parts.length() + 1, start, rest <= 2 * partSize ? rest : partSize);
    return kFinishHref.in(asset) ? finishP(parts) : restartP("Nobody knows how to finish");
  }

 private:
  Promise<bool> recordP(const Table& overlay) {
    // Recording a step never completes the upload, hence false.
    return upload_->applyOverlayP(overlay)->mapDataP([] { return false; });
  }
  static void warn(const std::string& why) {
    HxLogger::get("ZuCentralChunkedUpload")->warnf("Chunked upload encountered error: %s", why);
  }
  static std::string refusal(const ServiceAnswer& answer) {
    return "Status Code: " + answer.reason();
  }
  /// Changes nothing, so that the next call repeats this request.
  Promise<bool> retryP(const std::string& why) {
    warn(why);
    return Outcome::data(false);
  }
  /// Makes the next call cancel this upload at the service, and the one after that start a new one.
  Promise<bool> restartP(const std::string& why) {
    // Counts towards the pauses, unlike the overload below, which is called directly when the file
    // has changed.
    Refusals::current().add(upload_->arguments.docId);
    return restartP(why, {});
  }
  Promise<bool> restartP(const std::string& why, Table overlay) {
    warn(why);
    // The finish link stays in the asset, because abortP needs it for the cancellation.
    kRestart.set(overlay, true);
    kParts.remove(overlay);
    kPartTemplate.remove(overlay);
    return recordP(overlay);
  }
  Promise<bool> resetP() {
    Table overlay;
    // Removes the whole table, with the restart flag, the finish link and the assembly address, so
    // that the next call begins at startP.
    AssetFields::chunkedUpload.remove(overlay);
    return recordP(overlay);
  }

  HttpOptions withoutHeaders(const char* method) const {
    // Works on a copy, since the options are shared by all requests of this call.
    HttpOptions options = options_;
    options.requestMethod = method;
    options.requestHeaders = {};
    return options;
  }
  std::string finishUrl() const {
    // Only finishP and abortP use this, and runP enters them only if the link is there.
    return HxURI::resolve(masterUrl_, kFinishHref.in(upload_->document).value_or(""));
  }

  Promise<bool> startP() {
    // Holds back only a new start. An upload that is under way isn't slowed.
    if (Refusals::current().isPausing(upload_->arguments.docId)) co_return false;
    const std::string url = masterUrl_ + "/parts";
    const ServiceAnswer answer = co_await upload_->putP(url, {}, options_);
    // Nothing exists at the service yet, so a refused start is simply repeated. It doesn't add to
    // the pauses.
    if (answer.isRefusal()) co_return retryP(refusal(answer));
    co_await ZuCentralUploadUtils::filter201(answer, "initiate master multipart", url);
    const Value body = LkJsonDecoder::decodeWebSafeJson_stripNull_ignoreEmpty(answer.body());
    const Value part = derefOpt(body, "link_templates", "/rels/create_part", "href");
    const Value finish = derefOpt(body, "links", "self", "href");
    if (!part.isText()) co_return retryP("The answer names no parts");
    Table overlay;
    kPartTemplate.set(overlay, part.text());
    // An answer without this link still starts the upload. runP notices the lack after the last
    // part and restarts.
    if (finish.isText()) kFinishHref.set(overlay, finish.text());
    co_return recordP(overlay);
  }

  Promise<bool> sendPartP(size_t number, uint64_t start, uint64_t length) {
    std::string link(*kPartTemplate.in(upload_->document));
    constexpr std::string_view kPlaceholder = "{part_number}";
    // Replaces every occurrence. The search may begin at 0 each time, because the inserted digits
    // can't form the placeholder again.
    for (size_t at = 0; (at = link.find(kPlaceholder)) != link.npos;)
      link.replace(at, kPlaceholder.size(), std::to_string(number));
    const std::string url = HxURI::resolve(masterUrl_, link);
    HttpOptions options = options_;
    options.dataFormat = HttpOptions::DataFormat::filePath;
    options.offset = start;
    options.length = length;
    options.requestHeaders.remove("X-Generate-Renditions");
    const ServiceAnswer answer = co_await upload_->putP(url, path_, options);
    if (answer.isRefusal()) co_return restartP(refusal(answer));
    const std::string name = "master part " + std::to_string(number);
    co_await ZuCentralUploadUtils::filter201(answer, name, url, path_);
    co_return recordPartP(number, start + length, answer.header("ETag"));
  }

  // A part without a usable ETag isn't recorded, so the next call sends the same part again under
  // the same number.
  Promise<bool> recordPartP(size_t number, uint64_t next, const Value& header) {
    if (!header.isText()) return retryP("Upload did not include Etag");
    std::string_view tag = header.text();
    for (auto [isQuoted, end] :
         {std::pair{tag.starts_with('"'), "start"}, {tag.size() > 1 && tag.ends_with('"'), "end"}})
      if (!isQuoted)
        return retryP(formatText("Etag <<%s>> did not %s with double quote", tag, end));
    Table part{{"nextPartStart", next}, {"ETag", tag.substr(1, tag.size() - 2)}};
    Table overlay;
    // The overlay holds only the new part. runP relies on the earlier parts staying beside it.
    kParts.set(overlay, Table{{number, part}});
    Universe::current().process().print(
        formatText("Uploaded chunk %d (%d bytes total)", number, next - 1));
    return recordP(overlay);
  }

  Promise<bool> finishP(Table parts) {
    Table list;
    // Lists the parts in ascending order of their numbers, with the ETags without quotes as they
    // were recorded.
    for (size_t i = 1; i <= parts.length(); i++)
      list.append(Table{{"part_number", i}, {"etag", derefOpt(parts[i], "ETag")}});
    HttpOptions options = options_;
    options.requestMethod = "POST";
    // The options describe the photo itself, so their content type has to give way to that of the
    // JSON body.
    options.requestHeaders.remove("Content-Type");
    options.requestHeaders.add("Content-Type", "application/json");
    const std::string url = finishUrl();
    const std::string body = LkJsonEncoder::encodeZuUploadJson(Table{{"parts", list}});
    const ServiceAnswer answer = co_await upload_->putP(url, body, options);
    if (answer.isRefusal()) co_return restartP(refusal(answer));
    co_await ZuCentralUploadUtils::filter202(answer, "finish multipart", url);
    const Value location = answer.header("Location");
    if (!location.isText()) co_return retryP("No address to ask at");
    Table overlay;
    // The service may answer with a relative address. Once this is stored, runP only polls.
    AssetFields::assemblyUrl.set(overlay, HxURI::resolve(masterUrl_, location.text()));
    co_return recordP(overlay);
  }

  Promise<bool> pollP() {
    const std::string url(*AssetFields::assemblyUrl.in(upload_->document));
    const ServiceAnswer answer = co_await upload_->putP(url, {}, withoutHeaders("HEAD"));
    if (answer.isRefusal()) co_return restartP(refusal(answer));
    // Any other failure means asking again at the next call, without giving up the parts.
    if (answer.httpStatus / 100 != 2) co_return false;
    // Forgets the pauses, so a later refusal of this photo begins again with a retry at once. The
    // asset is left for the caller to update.
    Refusals::current().remove(upload_->arguments.docId);
    co_return true;
  }

  Promise<bool> abortP() {
    const ServiceAnswer answer = co_await upload_->putP(finishUrl(), {}, withoutHeaders("DELETE"));
    // A refusal ends the cancellation too, or an upload that the service no longer knows would be
    // cancelled for ever. After other errors the flag stays and DELETE is repeated.
    if (answer.httpStatus / 100 == 2 || answer.isRefusal()) co_return resetP();
    co_return false;
  }

  const Ref<Upload> upload_;
  const std::string masterUrl_;
  const HttpOptions options_;
  const std::string path_;
};

/// The size of a part. Each thread reads the capability once.
struct PartSize final : ModuleState {
  PartSize() {
    auto set = HxCapabilities::getCapability("ZuCentralChunkedUpload.minSizeForChunkedUpload");
    // If the text doesn't begin with a number, or the number is too large, from_chars leaves the
    // default in place.
    if (set) std::from_chars(set->data(), set->data() + set->size(), bytes);
  }
  uint64_t bytes = kFiveMegabytes;
};

}  // namespace

uint64_t ZuCentralChunkedUpload::minSizeForChunking() {
  return Universe::current().state<PartSize>().bytes;
}

Promise<bool> ZuCentralChunkedUpload::doChunkedUploadP(Upload& upload, const std::string& masterUrl,
                                                       const HttpOptions& options,
                                                       const std::string& path) {
  return make<Call>(Ref(&upload), masterUrl, options, path)->runP();
}

}  // namespace talvo
