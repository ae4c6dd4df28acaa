/*
 * Looks up the address for reporting a photo in two steps: the photo's information gives the link
 * of the chosen rendition, and a request to that link plus "/abuse_report" returns JSON that
 * contains the address. Arguments are checked before the asynchronous part starts, so a wrong one
 * throws directly from the call, while a failed lookup arrives through the promise.
 */
#include "catalog/ZuCatAbuse.h"

#include "accounts/ZuCatalogUrls.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "core/LkTableUtils.h"
#include "documents/AssetFields.h"
#include "util/LkJsonDecoder.h"

namespace talvo {

namespace {

using LkTableUtils::derefOpt;

void checkIsGiven(std::string_view text, const char* name) {
  if (text.empty())
    throw Error("ZuCatalogService:abuseReportingUrlP " + std::string(name) +
                " must be a non-empty string");
}

// Takes the id as a string of its own, because a view could dangle once the coroutine is
// suspended.
Promise<std::string> abuseAddressP(Catalog& catalog, std::string photoId,
                                   const AssetFields::Link* rendition) {
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  const auto href = rendition->href.in(photo);
  if (!href)
    co_return Outcome::error(
        "ZuCatalogService:abuseReportingUrlP Href for this rendition was not found in the payload");
  const std::string url =
      ZuCatalogUrls::checkForRelativeUrlAndAppendBase(*href, ZuCatalogUrls::baseServerUrl());
  const auto [body, info] = co_await catalog.zuUser().getP(url + "/abuse_report")->runUntilDoneP();
  // The address is expected under links, "/rels/abuse_report", href. A response without text there
  // leads to the error below.
  const Value address = derefOpt(LkJsonDecoder::decodeWebSafeJson_stripNull(body), "links",
                                 "/rels/abuse_report", "href");
  if (!address.isText())
    co_return Outcome::error(
        "ZuCatalogService:abuseReportingUrlP Could not fetch the abuse reporting URL for this asset");
  co_return address.toText();
}

}  // namespace

Promise<std::string> ZuCatAbuse::abuseReportingUrlP(Catalog& catalog, std::string_view photoId,
                                                    std::string_view rendition) {
  checkIsGiven(photoId, "photoId");
  checkIsGiven(rendition, "rendition");
  if (rendition != "thumbnail" && rendition != "preview")
    throw Error(
        "ZuCatalogService:abuseReportingUrlP rendition did not specify a recognized rendition type");
  // Only two names get this far, so whatever isn't "thumbnail" is "preview".
  return abuseAddressP(
      catalog, std::string(photoId),
      rendition == "thumbnail" ? &AssetFields::thumbnailLink : &AssetFields::previewLink);
}

}  // namespace talvo
