#include "catalog/HxZuRenditionServerUtils.h"

#include "catalog/LiveQuery.h"
#include "core/LkTableUtils.h"
#include "documents/Document.h"
#include "platform/HxPlatformInfo.h"
#include "reactive/SharedBehavior.h"

namespace talvo {

namespace {

constexpr double kMegabyte = 1 << 20;

Log& log() { return LkLogging::log("HxZuRenditionServerUtils"); }

struct State {
  explicit State(Catalog& catalog)
      : epoch(HxZuRenditionServerUtils::cacheEpochB(catalog.indexStore())) {}
  ~State() { epoch->close(); }
  Behavior<Value> epoch;
};

}  // namespace

Behavior<Value> HxZuRenditionServerUtils::cacheEpochB(HxIndexStore& index) {
  const double limit = (HxPlatformInfo::current().isDesktop ? 50 : 20) * kMegabyte;
  Behavior<Rows> latest = index.queryB(
      "SELECT epoch, sum( size ) FROM cacheReferences WHERE epoch == ( SELECT max( epoch ) FROM "
      "cacheReferences )",
      {}, {.calm = 10});
  return mapRowsB<Value>(latest, [limit](const std::optional<Rows>& rows) -> Value {
    if (!rows) return {};
    const Row row = (*rows)[0];
    const int64_t epoch = row.isNull(0) ? 1 : row.integer(0);
    const double size = row.number(1);
    if (size < limit) {
      log().info("Epoch %s size %s OK", epoch, size);
      return epoch;
    }
    log().info("Epoch %s too large (size = %s), starting new epoch %s", epoch, size, epoch + 1);
    return epoch + 1;
  });
}

Behavior<Value> HxZuRenditionServerUtils::cacheEpochB(Catalog& catalog) {
  return catalog.state<State>().epoch->relayB();
}

std::optional<int64_t> HxZuRenditionServerUtils::currentEpoch(Catalog& catalog) {
  const Value epoch = catalog.state<State>().epoch->valueNow();
  return epoch.isNumber() ? std::optional(static_cast<int64_t>(epoch.number())) : std::nullopt;
}

bool HxZuRenditionServerUtils::shouldTouchRendition(std::string_view renditionName) {
  return renditionName != "thumbnail" && renditionName != "thumbnail2x";
}

void HxZuRenditionServerUtils::touchRendition(Catalog& catalog, std::string_view assetId,
                                              std::string_view renditionName) {
  if (!shouldTouchRendition(renditionName)) return;
  catalog.docStore()
      .docValueOnceP(Document::kAsset, assetId)
      ->mapDataP([catalog = Ref(&catalog), id = std::string(assetId),
                  name = std::string(renditionName)](Value asset) {
        if (catalog->hasBeenOrWillBeClosed()) return;
        const auto epoch = currentEpoch(*catalog);
        if (!epoch) return log().warn("cacheEpochB had no value ... not touching rendition");
        if (LkTableUtils::derefOpt(asset, "_localOnly", name, "epoch") == *epoch) return;
        catalog->docStore().applyOverlayToDocumentP(
            {{"docType", Document::kAsset},
             {"docId", id},
             {"overlay", Table{{"_localOnly", Table{{name, Table{{"epoch", *epoch}}}}}}}});
      })
      ->runUntilDone();
}

}  // namespace talvo
