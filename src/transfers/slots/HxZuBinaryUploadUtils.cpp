/*
 * Decides from an asset's document which of its binaries are due for upload, and lists those in an
 * index table. Each public check picks the link relation and the local mark of its binary, and one
 * shared function draws the verdict. The index map runs the same checks for the configured types,
 * so its rows agree with the verdicts.
 */
#include "transfers/slots/HxZuBinaryUploadUtils.h"

#include "core/LkLogging.h"
#include "core/LkTableUtils.h"
#include "documents/AssetFields.h"
#include "indexstore/HxIndexStoreSchema.h"
#include "runtime/HxCapabilities.h"
#include "util/LkStringUtils.h"

namespace talvo::HxZuBinaryUploadUtils {

namespace {

using LkTableUtils::derefOpt;

/// `mark` is what the device has noted about the binary.
Verdict judge(const Table& asset, const std::string& relation, const Value& mark) {
  // The order of the tests decides the reason. Both local marks come before the link, so a binary
  // that is missing or has failed isn't sent, even if the service has no link for it or an invalid
  // one.
  if (Document::typeOf(asset) != Document::kAsset) return {false, "notAsset"};
  const Value links = derefOpt(asset, "_serverProvidedMetadata", "links");
  if (!derefOpt(links, "self", "href").isTrue()) return {false, "metadataNotUploaded"};
  if (derefOpt(mark, "missing").isTrue()) return {false, "itemMissingLocally"};
  if (derefOpt(mark, "error").isTrue()) return {false, "itemFailedToUpload"};
  const Value link = derefOpt(links, relation);
  if (!derefOpt(link, "href").isTrue()) return {true, "itemNotUploaded"};
  if (derefOpt(link, "invalid").isTrue()) return {true, "itemIsInvalid"};
  return {false, "itemIsCurrent"};
}

void checkType(std::string_view type) {
  // An empty type would otherwise give the relation "/rels/rendition_type/", which names no
  // binary.
  if (type.empty()) throw Error("HxZuBinaryUploadUtils: a type of binaries can't be empty");
}

// `otherwise` applies only if the capability has no value. A value replaces the whole list and
// doesn't add to it.
std::vector<std::string> typesIn(std::string_view capability, const char* otherwise) {
  return LkStringUtils::split(HxCapabilities::getCapability(capability).value_or(otherwise), ",");
}

}  // namespace

Verdict shouldUploadRendition(const Table& asset, std::string_view type) {
  checkType(type);
  return judge(asset, "/rels/rendition_type/" + std::string(type),
               derefOpt(asset, "_localOnly", "renditions", type));
}

Verdict shouldUploadProxy(const Table& asset, std::string_view size) {
  checkType(size);
  return judge(asset, "/rels/proxy_type/" + std::string(size),
               derefOpt(asset, "_localOnly", "proxy", size));
}

Verdict shouldUploadMaster(const Table& asset) {
  return judge(asset, "/rels/master", derefOpt(asset, "_localOnly", "master"));
}

std::vector<std::string> getRenditionTypes() {
  return typesIn("HxZuBinaryUploader.renditionTypes", "144,thumbnail2x,1024,2048");
}

std::vector<std::string> getProxyTypes() {
  return typesIn("HxZuBinaryUploader.proxyTypes", "2560");
}

void generateIndexSchema(HxIndexStoreSchema& schema) {
  auto map = [renditions = getRenditionTypes(), proxies = getProxyTypes()](const Table& asset,
                                                                           Emit& emit) {
    if (Document::typeOf(asset) != Document::kAsset) return;
    LkLogging::log("HxZuBinaryUploadUtils").debug("missingRenditionsOnZu reindexing %s", asset);
    const auto date = AssetFields::captureDate.in(asset);
    // Counts the configured types whether or not they are due, so a binary's number doesn't depend
    // on what else is missing. With the renditions 144h and 1024 and the proxy 2048, a proxy that
    // is the only thing missing still gets 3, and the master would get 4.
    int sequence = 0;
    for (const std::string& type : renditions) {
      ++sequence;
      if (shouldUploadRendition(asset, type).upload) emit(date, "rendition", type, sequence);
    }
    for (const std::string& size : proxies) {
      ++sequence;
      if (shouldUploadProxy(asset, size).upload) emit(date, "proxy", size, sequence);
    }
    if (shouldUploadMaster(asset).upload) emit(date, "master", "", sequence + 1);
  };
  // The columns stand in the order of the arguments to emit.
  schema.addTable({.sql = "CREATE TABLE missingRenditionsOnZu( captureDate, binaryType, "
                          "renditionType, uploadSequence )",
                   .map = std::move(map)});
}

}  // namespace talvo::HxZuBinaryUploadUtils
