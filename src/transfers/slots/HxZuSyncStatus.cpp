/*
 * Reduces each photo's document to one status and serves it from an index table as live values.
 * The map emits no row for a finished photo, so the number of rows is the number of photos that
 * still wait, and a missing row reads as "done". The same map goes into a schema directly, or into
 * a table of definitions through the registered filter.
 */
#include "transfers/slots/HxZuSyncStatus.h"

#include <algorithm>

#include "core/HxArguments.h"
#include "core/HxUnknown.h"
#include "core/LkTableUtils.h"
#include "core/ModuleRegistry.h"
#include "documents/Document.h"
#include "indexstore/HxIndexStoreSchema.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "transfers/slots/HxZuBinaryUploadUtils.h"
#include "transfers/slots/HxZuSyncUtils.h"

namespace talvo {

namespace {

using LkTableUtils::derefOpt;
using namespace HxZuBinaryUploadUtils;

using Types = std::vector<std::string>;

bool hasError(const Table& asset, const Types& renditions, const Types& proxies) {
  // An error from one agent is enough, whatever the others report.
  if (const Value& agents = asset["_syncStatus"]; agents.isTable())
    for (auto [agent, status] : agents.table())
      if (derefOpt(status, "error").isTrue()) return true;
  // Looks only at the configured types. An error noted for a type that isn't in the list doesn't
  // count.
  auto isRefused = [&](const char* kind) {
    return [&asset, kind](const std::string& type) {
      return derefOpt(asset, "_localOnly", kind, type, "error").isTrue();
    };
  };
  return std::ranges::any_of(renditions, isRefused("renditions")) ||
         std::ranges::any_of(proxies, isRefused("proxy")) ||
         derefOpt(asset, "_localOnly", "master", "error").isTrue();
}

/// Returns the status of a photo; null if nothing is left to send, and for other documents.
const char* statusOf(const Table& asset, const Types& renditions, const Types& proxies) {
  if (Document::typeOf(asset) != Document::kAsset) return nullptr;
  // Errors have to be tested first. The upload checks say no for a binary that failed, so a photo
  // with nothing else to send would look finished.
  if (hasError(asset, renditions, proxies)) return "error";
  const Value metadata = asset["_serverProvidedMetadata"];
  // Compares the present content with the hash stored beside the links. An edit changes the
  // content but not the stored hash, so the photo goes back to "metadata" although its links are
  // still there.
  if (derefOpt(metadata, "links").isAbsent() ||
      derefOpt(metadata, "hxZuPayloadHash") != HxZuSyncUtils::hashDocValue(asset))
    return "metadata";
  auto isLacking = [&](auto shouldUpload) {
    return [&asset, shouldUpload](const std::string& type) {
      return shouldUpload(asset, type).upload;
    };
  };
  if (std::ranges::any_of(renditions, isLacking(shouldUploadRendition))) return "renditions";
  if (std::ranges::any_of(proxies, isLacking(shouldUploadProxy))) return "proxies";
  // A binary that is missing locally isn't due either, so it doesn't keep a photo from being
  // "done".
  return shouldUploadMaster(asset).upload ? "master" : nullptr;
}

constexpr const char* kTable = "CREATE TABLE zuSyncStatusForUI( status )";

// `Emitter` is what the map calls for a row: an Emit in the schema, a Function in the filter's
// definition. The types are read when the map is made, and a later change of the capabilities
// doesn't reach it.
template <class Emitter>
auto mapTo() {
  return [renditions = getRenditionTypes(), proxies = getProxyTypes()](const Table& document,
                                                                       Emitter emit) {
    if (const char* status = statusOf(document, renditions, proxies)) emit(status);
  };
}

/// Follows the first value of an answer; `otherwise` if the answer has no rows.
Behavior<Value> firstB(const Behavior<Rows>& answers, const Value& otherwise) {
  return answers->closingMapB(
      [otherwise](const Rows& rows) { return rows.empty() ? otherwise : rows[0].value(0); });
}

}  // namespace

void HxZuSyncStatus::generateIndexSchema(HxIndexStoreSchema& schema) {
  schema.addTable({.sql = kTable, .map = mapTo<Emit&>()});
}

void HxZuSyncStatus::addTo(ModuleRegistry& registry) {
  registry.add("HxZuSyncStatus", [](Module& module) {
    module.functions.emplace(
        "filterIndexDefinitions", Function([](Table definitions) {
          definitions.set("zuSyncStatusForUI",
                          Table{{"sql", kTable}, {"map", Function(mapTo<const Function&>())}});
          return definitions;
        }));
  });
}

Behavior<Value> HxZuSyncStatus::countAssetsToBeUploadedB(HxIndexStore& index) {
  // A count gives a row even for an empty table, so the fallback doesn't stand for zero photos.
  // For these the value is 0, not unknown.
  return firstB(index.queryB("SELECT count(*) FROM zuSyncStatusForUI"), HxUnknown::value());
}

constexpr const char* kCountEdits = R"(
    SELECT count(*) FROM zuSyncStatusForUI WHERE status IN ( 'metadata', 'error' ))";

Behavior<Value> HxZuSyncStatus::countEditsToBeUploadedB(HxIndexStore& index) {
  // The first answers of a live query may come from an outdated index. So the live query starts
  // after a query that is only answered once the index is up to date.
  return Behavior<Rows>(index.queryP(kCountEdits)->untilResolvedB({}))
      ->closingMapSwitchB([index = Weak(&index)](const Rows&) -> Behavior<Value> {
        // The index is held only weakly while the first query runs. If it is gone by then, no live
        // query starts.
        Ref<HxIndexStore> open = index.lock();
        if (!open) return Behavior<Value>(LkReactive::constantB());
        return firstB(open->queryB(kCountEdits), HxUnknown::value());
      });
}

Behavior<Value> HxZuSyncStatus::syncStatusForAssetB(HxIndexStore& index, std::string_view assetId) {
  HxArguments::check(Value(assetId), {"+string"});
  // The column docId isn't declared in kTable; the index supplies it. An id without a row is
  // "done", and that includes ids of documents that aren't photos or don't exist.
  return firstB(index.queryB("SELECT status FROM zuSyncStatusForUI WHERE docId == ?", {assetId}),
                "done");
}

}  // namespace talvo
