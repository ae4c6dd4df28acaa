#include "docstore/overlay/ZuDocStoreArguments.h"

#include "core/Contains.h"
#include "core/Error.h"
#include "core/HxArguments.h"
#include "core/HxArguments_uuid.h"
#include "core/Universe.h"
#include "docstore/SpecialKeys.h"

namespace talvo::ZuDocStoreArguments {

namespace {

constexpr std::string_view kNotes[] = {"_deleted",
                                       "_replace",
                                       "_zuCentralRevisionId",
                                       "_zuMetadataUploadStatus",
                                       "_localOnly",
                                       "_serverProvidedMetadata",
                                       "_halt",
                                       "_bump",
                                       "_conflict"};

struct ResolveWith final : ModuleState {
  ResolveWith() {
    HxArguments::registerChecker("ZuDocStore.resolveWith",
                                 Table{{"local", true}, {"server", true}, {"fork", true}});
  }
};

}  // namespace

std::optional<std::string> faultOf(std::string_view operation, std::string_view docType,
                                   std::string_view docId) {
  if (!Universe::current().process().debug()) return std::nullopt;
  if (docType.empty()) return std::string(operation) + ": docType must be a non-empty string";
  if (!HxArguments_uuid::isUuid(docId))
    return std::string(operation) + ": docID must be a 32-digit lowercase hex ID";
  return std::nullopt;
}

void checkOverlayKeys(std::string_view operation, const Table& overlay) {
  for (auto [key, value] : overlay) {
    if (!isNote(key)) continue;
    if (!contains(kNotes, key.text()))
      throw Error(std::string(operation) + ": illegal key " + key.toText());
  }
}

void checkResolveWith(std::string_view resolveWith) {
  Universe::current().state<ResolveWith>();
  HxArguments::check(Value(resolveWith), {"ZuDocStore.resolveWith"});
}

}  // namespace talvo::ZuDocStoreArguments
