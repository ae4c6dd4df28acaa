/*
 * Works out from an asset's document what this device has still to send, fetch or request. state
 * combines the revision and digest of the local picture with the service's link, and isUpToDate
 * and isReplaceable build on its result. The functions that ask only read the asset, while those
 * that mark write into an overlay, which takes effect when the caller applies it. Marker texts
 * share fields with real revisions, digests and paths, so a field that is set doesn't prove that a
 * picture or file exists.
 */
#include "transfers/AssetPicture.h"

#include <algorithm>

#include "images/Renditions.h"
#include "transfers/ZuCatalogUploadStatus.h"

namespace talvo {

using namespace AssetFields;

namespace {

constexpr std::string_view kNew = "pending";
// Takes the place of a digest or a file path, so both hasFile and state have to treat it like an
// absent value.
constexpr std::string_view kLost = "missing";
constexpr std::string_view kUnmade = "unmade";  // a key that the data cache never has

/// The position of the revision in a rendition's link, from the end. The link ends in
/// "{revision}/renditions/{rendition}".
constexpr size_t kRevisionFromEnd = 32 + 12 + 32;

/// Returns the size of the asset with its edits.
Size sizeOf(const Table& asset) {
  // Prefers the cropped side, then the whole one, then the preview's. The limits keep the
  // conversion to int in range and prevent an empty side: 0.4 becomes 1.
  auto side = [&](const Field<double>& cropped, const Field<double>& whole) {
    return static_cast<int>(std::clamp(
        cropped.in(asset).value_or(whole.in(asset).value_or(Renditions::kPreviewSide)), 1.0, 1e6));
  };
  return {side(croppedWidth, width), side(croppedHeight, height)};
}

bool hasFile(const Table& asset, const Field<Text>& path) {
  const auto stored = path.in(asset);
  return stored && stored != kLost;
}

/// Whether the original is being sent in parts, and the service hasn't joined them yet.
bool isOriginalUnderWay(const Table& asset) {
  // An absent table and an empty one both mean that no parts are under way.
  return !chunkedUpload.in(asset).value_or(Table()).empty();
}

}  // namespace

// A new look has kNew as its revision. A picture marked as new with it therefore matches, and is
// to be sent even if the service still has one of an earlier look.
AssetPicture::State AssetPicture::state(const Table& asset) const {
  return state(asset, devSettingsLastSetAtRev.in(asset));
}

AssetPicture::State AssetPicture::state(const Table& asset,
                                        std::optional<std::string_view> revision) const {
  const bool hasLink = link.all.in(asset).has_value();
  const bool isLinkValid = hasLink && link.invalid.in(asset) != true;
  const auto shown = fields.revId.in(asset);
  const auto md5 = fields.md5.in(asset);
  const bool isHere = md5 && md5 != kLost;
  // A link without an href can't be compared and counts as the same picture.
  const bool isSameThere = !link.href.in(asset) || (shown && isOfRevision(asset, *shown));

  // Comes before the check of the digest, so a new picture without any link is to be sent even if
  // its data is lost.
  if (shown == kNew && !hasLink) return State::toBeSent;
  // With the look and the local picture at r2 and the link at r1, the picture has to be sent. It
  // also has to be sent again if the link is invalid. With a valid link at r2, the checks go on
  // and end in sent.
  if (isHere && shown && shown == revision && !(isLinkValid && isSameThere)) return State::toBeSent;
  if (!isLinkValid) return State::awaited;
  // For example, the picture here is new, but the look is another device's r2 and the link is
  // valid.
  if (shown == kNew) return State::overtaken;
  return isHere && (!shown || isSameThere) ? State::sent : State::toBeFetched;
}

bool AssetPicture::isUpToDate(const Table& asset) const {
  const State now = state(asset);
  if (now != State::sent) return now == State::toBeSent;
  const auto look = devSettingsLastSetAtRev.in(asset);
  // The state sent only says that both sides have the same picture, perhaps of an earlier look. So
  // the link has to be for the look's own revision, unless there is none or the look is reverted.
  return !look || look == "reverted" || isOfRevision(asset, *look);
}

bool AssetPicture::isReplaceable(const Table& asset) const {
  const State now = state(asset);
  return now == State::sent || now == State::toBeFetched;
}

bool AssetPicture::isOnService(const Table& asset) const {
  // Stricter than the link check in state: a link without an href doesn't count here.
  return link.href.in(asset) && !link.invalid.in(asset).value_or(false);
}

bool AssetPicture::isOfRevision(const Table& asset, std::string_view revision) const {
  const auto href = link.href.in(asset);
  // The revision begins 32 + 12 + 32 = 76 characters before the end. The size is checked first,
  // because the subtraction would wrap around for a shorter link. Only as many characters as the
  // argument has are compared, so it must be a complete revision.
  return href && href->size() >= kRevisionFromEnd &&
         href->substr(href->size() - kRevisionFromEnd, revision.size()) == revision;
}

bool AssetPicture::isNew(const Table& asset) const { return fields.revId.in(asset) == kNew; }
void AssetPicture::markAsNew(Table& overlay) const { fields.revId.set(overlay, kNew); }
void AssetPicture::markAsUnmade(Table& overlay) const {
  markAsNew(overlay);
  // Must differ from kLost: state then counts the picture as being here, so it is to be sent with
  // a new look although no data exists yet.
  fields.md5.set(overlay, kUnmade);
}

void AssetPicture::markAsMissing(Table& overlay, const Table& asset,
                                 std::string_view revision) const {
  fields.md5.set(overlay, kLost);
  // Is recorded although there is no picture, because isToBeRequested compares it with the look's
  // revision. A request made for r1 thus lapses when the look moves on to r2.
  fields.revId.set(overlay, revision);
  // An earlier request keeps its size.
  if (fields.zuUpdateRendition.in(asset)) return;
  const auto [forThumbnail, forThumbnail2x, forPreview] = Renditions::sizesFor(sizeOf(asset));
  // Compares addresses, so a copy of one of the constants would get the preview's size.
  const Size size = this == &kThumbnail     ? forThumbnail
                    : this == &kThumbnail2x ? forThumbnail2x
                                            : forPreview;
  fields.zuUpdateRendition.set(overlay, {{"width", size.width}, {"height", size.height}});
}

bool AssetPicture::isToBeRequested(const Table& asset) const {
  return fields.zuUpdateRendition.in(asset) && isOriginalSent(asset) &&
         fields.revId.in(asset) == devSettingsLastSetAtRev.in(asset);
}

bool AssetPicture::isLookNew(const Table& asset) {
  return devSettingsLastSetAtRev.in(asset) == kNew;
}
void AssetPicture::markLookAsNew(Table& overlay) { devSettingsLastSetAtRev.set(overlay, kNew); }

// An original has a link as soon as the service has all of its parts, even if they aren't joined
// yet. A newer master that the service has lost isn't replaced by the first original.
bool AssetPicture::isOriginalToBeSent(const Table& asset) {
  using ZuCatalogUploadStatus::assetOriginalIsValid;
  // There has to be a source, either a file here or a master to copy. An asset with a file and a
  // link is still left alone unless its parts aren't joined or the service has lost a valid
  // original.
  return (hasFile(asset, originalFilePath) || copyMasterFrom.in(asset)) &&
         (!masterLink.href.in(asset) || isOriginalUnderWay(asset) ||
          (isOriginalLostThere(asset) && assetOriginalIsValid(asset)));
}

bool AssetPicture::isOriginalSent(const Table& asset) {
  // Isn't the opposite of isOriginalToBeSent: an asset with neither a file, a master to copy nor a
  // link gives false for both.
  return masterLink.all.in(asset) && original.revId.in(asset) != kNew &&
         !isOriginalLostThere(asset) && !isOriginalUnderWay(asset);
}

bool AssetPicture::isOriginalLostThere(const Table& asset) {
  return masterLink.invalid.in(asset) == true || original.missingInZu.in(asset) == true;
}

bool AssetPicture::isProxyToBeSent(const Table& asset) {
  // Any link ends the sending of a proxy, even an invalid one, unlike for the pictures above.
  return hasFile(asset, proxyFilePath) && !proxyLink.all.in(asset);
}

}  // namespace talvo
