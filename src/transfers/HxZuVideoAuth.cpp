#include "transfers/HxZuVideoAuth.h"

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/HxUnknown.h"
#include "core/LkLogging.h"
#include "core/LkTableUtils.h"
#include "documents/AssetFields.h"
#include "net/HxURI.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "transfers/HxVideoTranscodingOptions.h"
#include "transfers/HxZuContentTypes.h"
#include "util/LkJsonDecoder.h"

namespace talvo {

using namespace AssetFields;
using HxZuVideoAuth::Video;

namespace {

Values readiness(const Table& asset, bool hasOriginal) {
  const bool isVideo =
      subtype.in(asset) == "video" || HxZuContentTypes::isVideo(contentType.in(asset));
  if (!isVideo) return {false, "not_video"};
  const bool hls = hlsLink.href.in(asset).has_value();
  const bool large = video720pLink.href.in(asset).has_value();
  const bool small = video360pLink.href.in(asset).has_value();
  if (hasOriginal || hls || large || small)
    return {true, Table{{"local", hasOriginal}, {"hls", hls}, {"720p", large}, {"360p", small}}};
  return {false, masterLink.href.in(asset) ? "transcoding" : "uploading"};
}

/// Asks the service how to play one video.
class Authorization final : public Object {
 public:
  Authorization(Ref<ZuUser> user, Table asset) : user_(std::move(user)), asset_(std::move(asset)) {}
  std::string_view className() const noexcept override { return "HxZuVideoAuth"; }

  /// A video that is one file.
  Promise<Table> authorizeProgressiveP() {
    auto link = video720pLink.href.in(asset_);
    if (!link) link = video360pLink.href.in(asset_);
    if (!link) return requestTranscodingP(/*isShort=*/false);
    return askP(*link, {.requestHeaders = {{"X-Authentication-Method", "presigned"},
                                           {"Accept", "application/json"},
                                           {"Range", "bytes=0-1024"}}})
        ->mapDataP(
            [self = Ref(this)](const Ref<DataBlob>& body, const Table& info) -> Promise<Table> {
              const ServiceAnswer answer({body, info});
              Value location = answer.header("Location");
              if (location.isAbsent() && HxHttpClient::responseContentTypeIsJson(info)) {
                const Table record = answer.serviceError().record;
                location = record["url"];
                if (location.isAbsent() && !record["error"].isAbsent())
                  return Outcome::error("no_hls", record["error"]);
              }
              if (location.isText())
                return Outcome::data(Table{{"url", location}, {"auth_type", "none"}});
              if (answer.httpStatus == 206) return self->authorizeHlsP();
              return Outcome::error("no_hls");
            });
  }

 private:
  HttpResult askP(std::string_view link, HttpOptions options) {
    options.followRedirects = false;
    return user_
        ->getP(
            ZuCatalogUrls::checkForRelativeUrlAndAppendBase(link, ZuCatalogUrls::baseServerUrl()),
            options)
        ->mapP([](const ServiceAnswer& answer) -> Resolved<Ref<DataBlob>, Table> {
          if (answer.isError()) return explained(answer);
          return answer;
        });
  }

  /// What a refusal means for the user.
  static Outcome explained(const ServiceAnswer& refusal) {
    const ServiceError error = refusal.serviceError();
    if (LkTableUtils::derefOpt(error.record, "errors", "master", 1) == "does not exist")
      return Outcome::error("missing_original");
    if (error.code == 4302) return Outcome::error("not_authorized");
    if (!error.code) return refusal;
    if (!error.description.empty())
      LkLogging::log("HxZuVideoAuth")
          .error("video playback error code (" + std::to_string(*error.code) +
                 "):" + error.description);
    return Outcome::error("unknown_code", *error.code);
  }

  /// A video that is streamed in pieces.
  Promise<Table> authorizeHlsP() {
    const auto link = hlsLink.href.in(asset_);
    if (!link) return requestTranscodingP(/*isShort=*/true);
    return askP(*link, {.requestHeaders = {{"X-Authentication-Method", "aws"},
                                           {"Accept", "application/json"}}})
        ->mapDataP([](const Ref<DataBlob>& body, const Table& info) -> Promise<Table> {
          const Value answer = LkJsonDecoder::decodeWebSafeJson_stripNull(Value(body));
          if (ServiceAnswer({body, info}).httpStatus != 307 || !answer.isTable())
            return Outcome::error("Unexpected server response; cannot authorize");
          Table result{{"url", info["Location"]}, {"auth_type", "s3"}};
          for (const char* key :
               {"access_key_id", "session_token", "secret_access_key", "bucket_name"})
            result.set(key, answer.table()[key]);
          if (result["bucket_name"].isAbsent() && info["Location"].isText()) {
            const std::string host = HxURI::parse(info["Location"].text()).host();
            if (!host.empty()) result.set("bucket_name", host.substr(0, host.find('.')));
          }
          for (const char* key :
               {"access_key_id", "session_token", "secret_access_key", "bucket_name"})
            if (result[key].isAbsent()) return Outcome::error("Missing " + std::string(key));
          return Outcome::data(result);
        });
  }

  Promise<Table> requestTranscodingP(bool isShort) {
    const auto revision = latestRevisionLink.href.in(asset_);
    if (!revision) return Outcome::error("cannot stream because no url");
    auto [name, value] = HxVideoTranscodingOptions::zuTranscodingHeaders(isShort);
    return askP(std::string(*revision) + "/renditions",
                {.requestMethod = "POST", .requestHeaders = {{name, value}}})
        ->mapDataP([](const Ref<DataBlob>&, const Table&) {
          return Resolved<Table>(Outcome::error("no_hls"));
        });
  }

  const Ref<ZuUser> user_;
  const Table asset_;
};

}  // namespace

Behavior<bool, Value> HxZuVideoAuth::isReadyToPlayB(const Video& video) {
  const AnyBehavior localPath = LkReactivePromiseBridge::promiseToBehavior(
      video.originalDataPathP(video.assetId), {HxUnknown::value()});
  return Behavior<bool, Value>(localPath->closingMapSwitchB([docStore = video.docStore,
                                                             id = video.assetId](
                                                                const Value& path) -> AnyBehavior {
    if (HxUnknown::isUnknown(path)) return LkReactive::constantB({false, "loading"});
    return AnyBehavior(docStore->docValueB("asset", id))
        ->mapB([hasOriginal = path.isText()](const Value& asset) {
          return asset.isTable() ? readiness(asset.table(), hasOriginal) : Values{false, "loading"};
        });
  }));
}

Promise<Table> HxZuVideoAuth::getStreamingPlaybackAuthInfoP(const Video& video) {
  return video.originalDataPathP(video.assetId)
      ->mapDataP([video](const std::optional<std::string>& path) -> Promise<Table> {
        if (path)
          return Outcome::data(
              Table{{"auth_type", "none"}, {"url", "file:" + HxURI::filePathToURIPath(*path)}});
        return video.docStore->docValueOnceP("asset", video.assetId)
            ->mapDataP([user = video.zuUser](const Table& asset, const Value&) {
              return make<Authorization>(user, asset)->authorizeProgressiveP();
            });
      });
}

}  // namespace talvo
