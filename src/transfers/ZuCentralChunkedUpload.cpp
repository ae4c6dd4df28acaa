#include "transfers/ZuCentralChunkedUpload.h"

#include <charconv>

#include "accounts/ServiceAnswer.h"
#include "core/Format.h"
#include "core/LkTableUtils.h"
#include "net/HxURI.h"
#include "runtime/HxCapabilities.h"
#include "runtime/diagnostics/HxLogger.h"
#include "transfers/RefusedOriginals.h"
#include "transfers/ZuCentralUploadUtils.h"
#include "util/LkFileUtils.h"
#include "util/LkJsonDecoder.h"
#include "util/LkJsonEncoder.h"

namespace talvo {

using LkTableUtils::derefOpt;

namespace {

constexpr uint64_t kFiveMegabytes = 5 << 20;

// How far the upload has come: what the asset remembers.
constexpr Field<bool> kRestart{"_localOnly", "chunkedUpload", "restart"};
constexpr Field<std::string_view> kPartTemplate{"_localOnly", "chunkedUpload", "part_template"};
constexpr Field<std::string_view> kFinishHref{"_localOnly", "chunkedUpload", "finish_href"};
constexpr Field<Table> kParts{"_localOnly", "chunkedUpload", "parts"};
constexpr Field<double> kFileSize{"importSource", "fileSize"};

/// One call: the next request, and what the asset remembers of its answer.
class Call final : public Object {
 public:
  Call(Ref<Upload> upload, std::string masterUrl, HttpOptions options, std::string path)
      : upload_(std::move(upload)),
        masterUrl_(std::move(masterUrl)),
        options_(std::move(options)),
        path_(std::move(path)) {}
  std::string_view className() const noexcept override { return "ZuCentralChunkedUpload"; }

  Promise<bool> runP() {
    const Table& asset = upload_->document;
    const auto attributes = LkFileUtils::fileAttributesAtPath(path_);
    if (!attributes) return Outcome::error("The file " + path_ + " can't be read");
    const auto size = attributes->fileSize;
    if (kFileSize.in(asset) != static_cast<double>(size)) {
      Table overlay;
      kFileSize.set(overlay, static_cast<double>(size));
      return restartP("The file has another size now", overlay);
    }
    if (kRestart.in(asset) == true) return kFinishHref.in(asset) ? abortP() : resetP();
    if (AssetFields::assemblyUrl.in(asset)) return pollP();
    if (!kPartTemplate.in(asset)) return startP();

    const Table parts = kParts.in(asset).value_or(Table());
    const Value last = derefOpt(parts, parts.length(), "nextPartStart");
    const uint64_t start = last.isNumber() ? static_cast<uint64_t>(last.number()) : 1;
    const uint64_t rest = size + 1 - std::min(start, size + 1);
    const uint64_t partSize = ZuCentralChunkedUpload::minSizeForChunking();
    if (rest > 0)
      return sendPartP(parts.length() + 1, start, rest <= 2 * partSize ? rest : partSize);
    return kFinishHref.in(asset) ? finishP(parts) : restartP("Nobody knows how to finish");
  }

 private:
  using Answered = std::function<Promise<bool>(const Ref<DataBlob>& body, const Table& info)>;
  using Refused = Promise<bool> (Call::*)(const std::string& why);

  /// Sends a request. Of its answer, only the filter's status counts.
  Promise<bool> askP(const std::string& url, const Value& data, const HttpOptions& options,
                     const ZuCentralUploadUtils::StatusFilter& filter, Refused refused,
                     const Answered& answered) {
    return upload_->putP(url, data, options)
        ->mapDataP([self = Ref(this), filter, refused, answered](const Ref<DataBlob>& body,
                                                                 const Table& info) {
          const ServiceAnswer answer({body, info});
          if (answer.isRefusal()) return ((*self).*refused)("Status Code: " + answer.reason());
          return HttpResult(Outcome::data(body, info))->mapDataP(filter)->mapDataP(answered);
        });
  }

  Promise<bool> noteP(const Table& overlay) {
    return upload_->applyOverlayP(overlay)->mapDataP([] { return false; });
  }
  static void warn(const std::string& why) {
    HxLogger::get("ZuCentralChunkedUpload")->warnf("Chunked upload encountered error: %s", why);
  }
  /// The next call asks the same.
  Promise<bool> askAgainP(const std::string& why) {
    warn(why);
    return Outcome::data(false);
  }
  /// The next call ends this upload at the service, and the one after that begins anew.
  Promise<bool> restartP(const std::string& why) {
    RefusedOriginals::current().add(upload_->arguments.docId);
    return restartP(why, {});
  }
  Promise<bool> restartP(const std::string& why, Table overlay) {
    warn(why);
    kRestart.set(overlay, true);
    kParts.remove(overlay);
    kPartTemplate.remove(overlay);
    return noteP(overlay);
  }
  Promise<bool> resetP() {
    Table overlay;
    AssetFields::chunkedUpload.remove(overlay);
    return noteP(overlay);
  }

  HttpOptions withoutHeaders(const char* method) const {
    HttpOptions options = options_;
    options.requestMethod = method;
    options.requestHeaders = {};
    return options;
  }
  std::string finishUrl() const {
    return HxURI::resolve(masterUrl_, kFinishHref.in(upload_->document).value_or(""));
  }

  Promise<bool> startP() {
    const std::string url = masterUrl_ + "/parts";
    return askP(
        url, {}, options_, ZuCentralUploadUtils::filter201("initiate master multipart", url),
        &Call::askAgainP, [self = Ref(this)](const Ref<DataBlob>& body, const Table&) {
          const Value answer = LkJsonDecoder::decodeWebSafeJson_stripNull_ignoreEmpty(Value(body));
          const Value part = derefOpt(answer, "link_templates", "/rels/create_part", "href");
          const Value finish = derefOpt(answer, "links", "self", "href");
          if (!part.isText()) return self->askAgainP("The answer names no parts");
          Table overlay;
          kPartTemplate.set(overlay, part.text());
          if (finish.isText()) kFinishHref.set(overlay, finish.text());
          return self->noteP(overlay);
        });
  }

  Promise<bool> sendPartP(size_t number, uint64_t start, uint64_t length) {
    std::string link(*kPartTemplate.in(upload_->document));
    constexpr std::string_view kPlace = "{part_number}";
    for (size_t at = 0; (at = link.find(kPlace)) != link.npos;)
      link.replace(at, kPlace.size(), std::to_string(number));
    const std::string url = HxURI::resolve(masterUrl_, link);
    HttpOptions options = options_;
    options.dataFormat = HttpOptions::DataFormat::filePath;
    options.offset = start;
    options.length = length;
    options.requestHeaders.remove("X-Generate-Renditions");
    const std::string name = "master part " + std::to_string(number);
    return askP(
        url, path_, options, ZuCentralUploadUtils::filter201(name, url, path_), &Call::restartP,
        [self = Ref(this), number, next = start + length](const Ref<DataBlob>&, const Table& info) {
          return self->takePartP(number, next, info["ETag"]);
        });
  }

  Promise<bool> takePartP(size_t number, uint64_t next, const Value& header) {
    if (!header.isText()) return askAgainP("Upload did not include Etag");
    std::string_view tag = header.text();
    for (auto [isQuoted, end] :
         {std::pair{tag.starts_with('"'), "start"}, {tag.size() > 1 && tag.ends_with('"'), "end"}})
      if (!isQuoted)
        return askAgainP(formatText("Etag <<%s>> did not %s with double quote", tag, end));
    Table part{{"nextPartStart", next}, {"ETag", tag.substr(1, tag.size() - 2)}};
    Table overlay;
    kParts.set(overlay, Table{{number, part}});
    Universe::current().process().print(
        formatText("Uploaded chunk %d (%d bytes total)", number, next - 1));
    return noteP(overlay);
  }

  Promise<bool> finishP(const Table& parts) {
    Table list;
    for (size_t i = 1; i <= parts.length(); i++)
      list.append(Table{{"part_number", i}, {"etag", derefOpt(parts[i], "ETag")}});
    HttpOptions options = options_;
    options.requestMethod = "POST";
    options.requestHeaders.remove("Content-Type");
    options.requestHeaders.add("Content-Type", "application/json");
    const std::string url = finishUrl();
    return askP(url, LkJsonEncoder::encodeZuUploadJson(Table{{"parts", list}}), options,
                ZuCentralUploadUtils::filter202("finish multipart", url), &Call::restartP,
                [self = Ref(this)](const Ref<DataBlob>&, const Table& info) {
                  if (!info["Location"].isText()) return self->askAgainP("No address to ask at");
                  Table overlay;
                  const std::string url = HxURI::resolve(self->masterUrl_, info["Location"].text());
                  AssetFields::assemblyUrl.set(overlay, url);
                  return self->noteP(overlay);
                });
  }

  Promise<bool> pollP() {
    const std::string url(*AssetFields::assemblyUrl.in(upload_->document));
    return upload_->putP(url, {}, withoutHeaders("HEAD"))
        ->mapDataP([self = Ref(this)](const Ref<DataBlob>& body, const Table& info) {
          const ServiceAnswer answer({body, info});
          if (answer.isRefusal()) return self->restartP("Status Code: " + answer.reason());
          return Promise<bool>(Outcome::data(answer.httpStatus / 100 == 2));
        });
  }

  Promise<bool> abortP() {
    return upload_->putP(finishUrl(), {}, withoutHeaders("DELETE"))
        ->mapDataP([self = Ref(this)](const Ref<DataBlob>& body, const Table& info) {
          const ServiceAnswer answer({body, info});
          if (answer.httpStatus / 100 == 2 || answer.isRefusal()) return self->resetP();
          return Promise<bool>(Outcome::data(false));
        });
  }

  const Ref<Upload> upload_;
  const std::string masterUrl_;
  const HttpOptions options_;
  const std::string path_;
};

/// Read once in each thread.
struct PartSize final : ModuleState {
  PartSize() {
    auto set = HxCapabilities::getCapability("ZuCentralChunkedUpload.minSizeForChunkedUpload");
    if (set) std::from_chars(set->data(), set->data() + set->size(), bytes);
  }
  uint64_t bytes = kFiveMegabytes;
};

}  // namespace

uint64_t ZuCentralChunkedUpload::minSizeForChunking() {
  return Universe::current().state<PartSize>().bytes;
}

Promise<bool> ZuCentralChunkedUpload::doChunkedUploadP(const Ref<Upload>& upload,
                                                       const std::string& masterUrl,
                                                       const HttpOptions& options,
                                                       const std::string& path) {
  return make<Call>(upload, masterUrl, options, path)->runP();
}

}  // namespace talvo
