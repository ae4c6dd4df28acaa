/*
 * Holds small steps for other catalog code: a download status shared per catalog, paths and names
 * taken from a photo's document, and the access error taken from a response. The name of the
 * imported file is preferred, and a name made from the capture time replaces it if it is absent or
 * unusable. Only the download status has module state here.
 */
#include "catalog/ZuCatHelperFns.h"

#include "documents/AssetFields.h"
#include "reactive/SharedBehavior.h"
#include "transfers/WompaMessages.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkJsonDecoder.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

struct Downloads final : ModuleState {
  SharedBehaviors<Behavior<bool>> byCatalog;
};

}  // namespace

Behavior<bool> ZuCatHelperFns::hasDownloadedSuccessfullyB(std::string_view catalogId) {
  // Callers that ask about the same catalog share one request, which is made when the first of
  // them asks.
  return Universe::current().state<Downloads>().byCatalog.get(std::string(catalogId), [&] {
    return Catalog::wompa().requestB(WompaMessages::hasDownloadedSuccessfullyB(catalogId), {false});
  });
}

std::optional<std::string> ZuCatHelperFns::findAndCorrectOriginalPath(const Table& asset) {
  auto path = AssetFields::originalFilePath.in(asset);
  // The field can hold the word "missing" in place of a path.
  if (!path || path == "missing") return std::nullopt;
  return ZuCatalogUploadStatus::checkAndCorrectLocalPath(std::string(*path));
}

std::optional<std::string> ZuCatHelperFns::importSourceFileName(const Table& asset) {
  auto source = AssetFields::fileName.in(asset);
  if (!source) return std::nullopt;
  std::string name = LkPathUtils::leafName(*source);
  // A leaf can itself be "..", so it is tested as a child of "/". Only the verdict is used, not
  // the path.
  return LkPathUtils::checkedChild("/", name).isData() ? std::optional(name) : std::nullopt;
}

std::string ZuCatHelperFns::importFileNameFromPhotoInfo(const Table& asset,
                                                        std::string_view ending) {
  if (auto name = importSourceFileName(asset)) {
    if (ending.empty()) return *name;
    // "IMG_1.CR2" with "_proxy.dng" gives "IMG_1_proxy.dng". A name without a dot is kept whole,
    // since rfind then returns npos.
    return name->substr(0, name->rfind('.')) + std::string(ending);
  }
  // In "2024-05-06T10:20:30" the time begins at index 11, and without its colons it gives
  // "102030". The minimum keeps substr from throwing for a shorter date, which ends up as "photo".
  constexpr size_t kTimeBegins = 11;
  auto date = AssetFields::captureDate.in(asset).value_or("");
  std::string name(date.substr(std::min(kTimeBegins, date.size())));
  std::erase_if(name,
                [](char c) { return (c < '0' || c > '9') && c != '.' && c != '+' && c != '-'; });
  if (name.find_first_of("0123456789") == name.npos) name = "photo";
  return name + std::string(ending);
}

// A success clears the error, and a 403 sets it to the numeric code in the body, or to absent
// without one. Other failures leave it as it was, and so does a body that can't be decoded.
void ZuCatHelperFns::processHttpRequestResult(Catalog& catalog, const ServiceAnswer& answer) {
  if (!answer.isError()) return catalog.accessErrorB().set(false);
  if (answer.httpStatus != 403) return;
  try {
    const Value body = LkJsonDecoder::decodeWebSafeJson(answer.body(), /*quiet=*/true);
    if (!body.isTable()) return;
    const Value& code = body.table()["code"];
    catalog.accessErrorB().set(code.isNumber() ? code : Value());
  } catch (const Error&) {
    // The response isn't from the service, but from something in between, such as a proxy.
  }
}

}  // namespace talvo
