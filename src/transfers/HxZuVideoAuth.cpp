/*
 * Tells whether a video can be played, and gets the URL and any credentials a player needs.
 * Playback tries the original on this device first, then a single file from the service, then the
 * video in pieces. Where the link for a form is missing, the service is asked to convert the video
 * and the attempt fails with an error. Requests to the service go through `askP`, which turns
 * refusals into errors the app can explain. Readiness is judged from the local path and the links
 * in the asset's document alone.
 */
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

// Either the subtype or the content type is enough to make it a video. One form that can be played
// is enough for true. With none, a master link shows that the service has the original, so the
// video is "transcoding"; without that link it is still "uploading".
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

/// Returns an error that the app can explain to the user.
Outcome explained(const ServiceAnswer& refusal) {
  const ServiceError error = refusal.serviceError();
  // Looks at the first message about the field `master`. This comes before the code is examined,
  // because such a response may have no code.
  if (LkTableUtils::derefOpt(error.record, "errors", "master", 1) == "does not exist")
    return Outcome::error("missing_original");
  if (error.code == 4302) return Outcome::error("not_authorized");
  // Without a code there is nothing to translate, and the caller gets the refusal as it came.
  if (!error.code) return refusal;
  if (!error.description.empty())
    LkLogging::log("HxZuVideoAuth")
        .error("video playback error code (" + std::to_string(*error.code) +
               "):" + error.description);
  // The code goes along as a second value, so code 7 gives "unknown_code, 7". The description goes
  // to the log only.
  return Outcome::error("unknown_code", *error.code);
}

// The parameters are taken by value, since the coroutine goes on after the caller's temporaries
// are gone.
HttpResult askP(Ref<ZuUser> user, std::string link, HttpOptions options) {
  using namespace ZuCatalogUrls;
  // A redirect is the answer itself here: callers read its status, its Location header and its
  // body, which would be lost if it were followed.
  options.followRedirects = false;
  // `settled` hands over a refusal as an answer instead of ending the coroutine, so that it can be
  // explained.
  const ServiceAnswer answer = co_await settled(
      user->getP(checkForRelativeUrlAndAppendBase(link, baseServerUrl()), options));
  if (answer.isError()) co_return explained(answer);
  co_return answer;
}

/// Asks the service to convert the video, and fails, since it can't be played yet.
Promise<Table> requestTranscodingP(Ref<ZuUser> user, Table asset, bool isShort) {
  const auto revision = latestRevisionLink.href.in(asset);
  if (!revision) co_return Outcome::error("cannot stream because no url");
  auto [name, value] = HxVideoTranscodingOptions::zuTranscodingHeaders(isShort);
  // The response isn't needed, but a refusal ends this coroutine with its explained error, for
  // instance "not_authorized". "no_hls" is returned only if the service has accepted the request.
  co_await askP(user, std::string(*revision) + "/renditions",
                {.requestMethod = "POST", .requestHeaders = {{name, value}}});
  co_return Outcome::error("no_hls");
}

/// Gets access to a video that is streamed in pieces.
Promise<Table> authorizeHlsP(Ref<ZuUser> user, Table asset) {
  const auto link = hlsLink.href.in(asset);
  if (!link) co_return requestTranscodingP(user, asset, /*isShort=*/true);
  const ServiceAnswer answer = co_await askP(
      user, std::string(*link),
      {.requestHeaders = {{"X-Authentication-Method", "aws"}, {"Accept", "application/json"}}});
  // Nulls are dropped, so a key that is null counts as missing in the check below.
  const Value access = LkJsonDecoder::decodeWebSafeJson_stripNull(answer.body());
  // The expected answer is a redirect with the address in its header and the keys in its body.
  // Even a 200 is of no use.
  if (answer.httpStatus != 307 || !access.isTable())
    co_return Outcome::error("Unexpected server response; cannot authorize");

  constexpr const char* kKeys[] = {"access_key_id", "session_token", "secret_access_key",
                                   "bucket_name"};
  const Value location = answer.header("Location");
  Table result{{"url", location}, {"auth_type", "s3"}};
  for (const char* key : kKeys) result.set(key, access.table()[key]);
  // The bucket may be left out if the address tells it: "films.storage.example" gives "films". A
  // host without a dot is taken whole.
  if (result["bucket_name"].isAbsent() && location.isText()) {
    const std::string host = HxURI::parse(location.text()).host();
    if (!host.empty()) result.set("bucket_name", host.substr(0, host.find('.')));
  }
  // Names the first missing key in the order of `kKeys`: with an access key alone, it is
  // `session_token`.
  for (const char* key : kKeys)
    if (result[key].isAbsent()) co_return Outcome::error("Missing " + std::string(key));
  co_return result;
}

/// Gets access to a video that is a single file.
Promise<Table> authorizeProgressiveP(Ref<ZuUser> user, Table asset) {
  auto link = video720pLink.href.in(asset);
  if (!link) link = video360pLink.href.in(asset);
  if (!link) co_return requestTranscodingP(user, asset, /*isShort=*/false);
  // What is wanted is an address, not the film. The range keeps the response to at most 1025 bytes
  // if the service sends the file itself.
  const ServiceAnswer answer =
      co_await askP(user, std::string(*link),
                    {.requestHeaders = {{"X-Authentication-Method", "presigned"},
                                        {"Accept", "application/json"},
                                        {"Range", "bytes=0-1024"}}});
  Value location = answer.header("Location");
  // The address may also come in a JSON body instead of the header. If that has an `error` and no
  // `url`, its text is passed on with "no_hls".
  if (location.isAbsent() && HxHttpClient::responseContentTypeIsJson(answer.info().table())) {
    const Table record = answer.serviceError().record;
    location = record["url"];
    if (location.isAbsent() && !record["error"].isAbsent())
      co_return Outcome::error("no_hls", record["error"]);
  }
  if (location.isText()) co_return Table{{"url", location}, {"auth_type", "none"}};
  // The service has sent the bytes themselves and no address that the player could open, so the
  // video is tried in pieces.
  if (answer.httpStatus == 206) co_return authorizeHlsP(user, asset);
  co_return Outcome::error("no_hls");
}

}  // namespace

Behavior<bool, Value> HxZuVideoAuth::isReadyToPlayB(const Video& video) {
  // The path is asked for once, when the behaviour is made. Until the answer is there the value is
  // unknown. An original that arrives later is noticed by a new behaviour only.
  const AnyBehavior localPath = LkReactivePromiseBridge::promiseToBehavior(
      video.originalDataPathP(video.assetId), {HxUnknown::value()});
  return Behavior<bool, Value>(localPath->closingMapSwitchB([docStore = video.docStore,
                                                             id = video.assetId](
                                                                const Value& path) -> AnyBehavior {
    // An unknown path must not pass for a missing original, or the video would be reported as
    // "uploading" for a moment.
    if (HxUnknown::isUnknown(path)) return LkReactive::constantB({false, "loading"});
    // From here on the result follows the document, so a new link changes it without another
    // request. The store and the id are captured by value because the function outlives `video`.
    return AnyBehavior(docStore->docValueB("asset", id))
        ->mapB([hasOriginal = path.isText()](const Value& asset) {
          return asset.isTable() ? readiness(asset.table(), hasOriginal) : Values{false, "loading"};
        });
  }));
}

Promise<Table> HxZuVideoAuth::getStreamingPlaybackAuthInfoP(Video video) {
  const std::optional<std::string> path = co_await video.originalDataPathP(video.assetId);
  // An original on this device needs no request to the service. The path is escaped for the URL:
  // "/photos/a film.mov" becomes "file:/photos/a%20film.mov".
  if (path)
    co_return Table{{"auth_type", "none"}, {"url", "file:" + HxURI::filePathToURIPath(*path)}};
  const auto [asset, localOverlay] = co_await video.docStore->docValueOnceP("asset", video.assetId);
  co_return authorizeProgressiveP(video.zuUser, asset.table());
}

}  // namespace talvo
