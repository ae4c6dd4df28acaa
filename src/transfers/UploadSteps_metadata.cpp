// Uploads the fields of an asset. Each change of them creates a revision on the service.

#include "accounts/ZuCatalogUrls.h"
#include "core/LkLogging.h"
#include "transfers/HxZuContentTypes.h"
#include "transfers/UploadSteps.h"
#include "transfers/ZuCentralUploadUtils.h"
#include "util/LkIdGenerator.h"
#include "util/LkJsonEncoder.h"

namespace talvo {

using namespace AssetFields;

namespace {

/// Records that the revision has the look that the device's pictures show. All of these pictures
/// are sent with it, even those that were sent before, because other devices may still replace
/// them. A picture that was created since belongs to the next revision.
void attachPictures(const Upload& upload, const std::string& revision,
                    std::vector<Upload::Edit>& edits) {
  Upload::Edit& look = edits.emplace_back();
  devSettingsLastSetAtRev.set(look.overlay, revision);
  look.onlyWhile = &preview.md5;
  for (const AssetPicture* picture : AssetPicture::kRenditions) {
    const auto shows = picture->fields.revId.in(upload.document);
    const bool isOfLook = shows && shows == devSettingsLastSetAtRev.in(upload.document);
    if (!isOfLook && !picture->isNew(upload.document)) continue;
    Upload::Edit& edit = edits.emplace_back();
    picture->fields.revId.set(edit.overlay, revision);
    edit.onlyWhile = &picture->fields.md5;
  }
}

/// The upload step for an asset whose fields the service has already. If the response to a new look
/// was lost, the latest revision has this look. Pictures that another device has replaced since are
/// moved to the latest revision too. Otherwise two devices with the same look would replace each
/// other's pictures for ever.
Promise<void> noFieldsToUploadP(Upload& upload) {
  const Table& asset = upload.document;
  const std::string latest = upload.latestRevision();
  const bool sendsPictures = std::ranges::any_of(AssetPicture::kRenditions, [&](auto* picture) {
    return picture->state(asset) == AssetPicture::State::toBeSent;
  });
  // Until the service has reported an upload, the latest revision may have somebody else's look.
  const bool movesPictures = sendsPictures && !Document::uploadedValues.in(asset);
  if (latest.empty() || latest == devSettingsLastSetAtRev.in(asset) ||
      !(AssetPicture::isLookNew(asset) || movesPictures))
    return upload.markUploadedP();
  upload.newRevId = latest;
  // If the look was sent before, better pictures of it stay new until they have arrived.
  if (std::ranges::any_of(AssetPicture::kRenditions, [&](auto* picture) {
        return picture->isNew(asset) && picture->isOfRevision(asset, latest);
      }))
    return upload.markUploadedP();
  upload.nop = false;
  std::vector<Upload::Edit> edits;
  attachPictures(upload, latest, edits);
  return upload.applyOverlaysP(edits);
}

}  // namespace

Promise<void> UploadSteps::uploadAssetMetadataP(Upload& upload) {
  const Table& document = upload.document;
  const bool isNew = !document["_serverProvidedMetadata"].isTable();
  Table payload = upload.payload();
  // A look that is chosen again is sent again, with its pictures: another one may have come in
  // between.
  if (const Value& look = upload.localOverlay["develop"];
      !look.isAbsent() && AssetPicture::isLookNew(document))
    payload.set("develop", look);
  if (payload.empty()) co_return co_await noFieldsToUploadP(upload);

  upload.nop = false;
  const std::string revision = LkIdGenerator::uuidInLowercaseHex();
  // A revision without a look of its own has the latest look, which may be somebody else's.
  const bool hasNewLook = isNew || !payload["develop"].isAbsent();
  if (hasNewLook) upload.newRevId = revision;
  std::string url = upload.docUrl + "/revisions/" + revision;
  if (auto href = childRevisionTemplate.in(document))
    url = upload.baseUrl + ZuCatalogUrls::withId(*href, "{revision_id}", revision);

  Table record{{"user_id", upload.arguments.zuUser->id()}, {"payload", Upload::withNulls(payload)}};
  if (isNew)
    record.set("subtype", HxZuContentTypes::isVideo(contentType.in(document)) ? "video" : "jpeg");
  const std::string body = LkJsonEncoder::encodeZuUploadJson(record);
  ErrorCapture& capture = *upload.arguments.errorCaptureForDoc;
  capture.set("metadataPutUrl", url);
  capture.set("metadataPutContent", body);
  LkLogging::log("ZuCentralUploadTask").debug("PUT %s\n%s", url, body);

  const ServiceAnswer answer =
      co_await upload.sendP(payload, url, body, ZuCentralUploadUtils::jsonOptions());
  if (answer.httpStatus == 403 && answer.serviceError().code == 1002)
    Universe::current().process().print("We attempted to upload a duplicate asset: " + body);
  co_await ZuCentralUploadUtils::filter201(answer, "metadata", url, body);

  std::vector<Upload::Edit> edits(1);
  centralRevisionId.set(edits[0].overlay, revision);
  Document::uploadedValues.set(edits[0].overlay, payload);
  kUnansweredValues.remove(edits[0].overlay);
  if (hasNewLook) attachPictures(upload, revision, edits);
  co_await upload.applyOverlaysP(edits);
}

}  // namespace talvo
