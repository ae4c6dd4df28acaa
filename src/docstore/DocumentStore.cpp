#include "docstore/DocumentStore.h"

#include "docstore/FieldPath.h"
#include "docstore/HxZuDocStorePath.h"
#include "docstore/overlay/ZuDocStore.h"
#include "docstore/slots/ZuDocStoreViaHxDocStore.h"
#include "runtime/HxCapabilities.h"
#include "runtime/cache/LkDataCache.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

/// Returns whether a document has no content of its own. This includes an absent document.
bool isEmptyDocument(const Value& document) {
  if (!document.isTable()) return true;
  for (auto [key, value] : document.table())
    if (key != "_docId" && key != "_docType") return false;
  return true;
}

}  // namespace

DocumentStore::Opened DocumentStore::open(std::string_view storeId) {
  if (!HxCapabilities::getCapability("ZuDocStore.disable"))
    return {make<ZuDocStore>(storeId), nullptr};
  auto slots = HxDocStore::ofCatalog(storeId);
  return {make<ZuDocStoreViaHxDocStore>(slots, storeId), slots};
}

void DocumentStore::Opened::close() const {
  store->close();
  if (slots) slots->close();
}

Table DocumentStore::docIdsOf(const Table& edit) {
  auto fail = [](const char* fault) {
    throw Error("ZuDocStore:applyOverlayToDocument: " + std::string(fault));
  };
  if (!edit["overlay"].isTable()) fail("missing overlay argument");
  if (!edit["docType"].isText()) fail("missing docType argument");
  const Value& given = edit["docIds"].isTrue() ? edit["docIds"] : edit["docId"];
  if (!given.isText() && !given.isTable()) fail("missing docId or docIds argument");
  return given.isText() ? Table::list({given}) : given.table();
}

Packed DocumentStore::nextValues(const Value& before, const Value& document) {
  bool isFirst = isEmptyDocument(before) && !isEmptyDocument(document);
  return isFirst ? Packed{document, true} : Packed(document);
}

Behavior<Value, bool> DocumentStore::fieldValueB(std::string_view docType, std::string_view docId,
                                                 std::string_view fieldPath) {
  std::string key(docType);
  for (std::string_view part : {docId, fieldPath}) key.append(":").append(part);
  Behavior field = fields_.find(key);
  if (!field || field->isDone() || field->isErrorNow()) {
    FieldPath path("ZuDocStore:fieldValueB", fieldPath);
    auto valueIn = [path, hasBeenSeen = false](Value document,
                                               std::optional<bool> isFirst) mutable -> Values {
      if (isEmptyDocument(document)) return {};
      bool isNew = !std::exchange(hasBeenSeen, true) || isFirst.value_or(false);
      return {path.in(document), isNew};
    };
    field = docValueB(docType, docId)->mapB(valueIn);
    fields_.set(key, field.get());
  }
  return Behavior<Value, bool>(field->relayB());
}

Ref<LkDataCache> DocumentStore::dataCache() {
  if (!dataCache_) {
    // A store without a folder has a cache that nobody else uses.
    std::string path = catalogId();
    if (HxArguments_uuid::isUuid(std::string_view(path))) {
      // The cache's workers create the folder. If the disk fails, they try again with each request.
      const std::string folder = HxZuDocStorePath::folderOf(Uuid(path));
      LkLogging::log("ZuDocStore").info("catalogDir = %s", folder);
      path = LkPathUtils::child(folder, "previewCache");
    }
    dataCache_ = make<LkDataCache>(path);
    addCloseTarget(dataCache_);
  }
  return dataCache_;
}

void DocumentStore::beginClosing() {
  for (const std::string& key : fields_.keys())
    if (Behavior field = fields_.find(key)) field->close();
}

}  // namespace talvo
