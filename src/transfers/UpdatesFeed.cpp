/*
 * Decodes pages of the change feed, tells from an answer whether a page is refused for good, and
 * counts what has arrived. The counts are module state of the current Universe, so they aren't
 * shared between Universes.
 */
#include "transfers/UpdatesFeed.h"

#include "core/LkTableUtils.h"
#include "core/Universe.h"
#include "documents/Document.h"
#include "runtime/diagnostics/HxDiagnosticLogRingBuffer.h"
#include "util/LkJsonDecoder.h"

namespace talvo {

namespace {

struct History final : ModuleState {
  HxDiagnosticLogRingBuffer pages{
      {.titles = {"updates", "deletions", "assets"}, .accumulate = true}};
};
HxDiagnosticLogRingBuffer& pages() { return Universe::current().state<History>().pages; }

}  // namespace

Table UpdatesFeed::pageIn(const Value& body) {
  return LkJsonDecoder::decodeWebSafeJson_stripNull_ignoreEmpty(body).table();
}

bool UpdatesFeed::isRefused(const ServiceAnswer& answer) {
  // An error with another status, such as 500, gives false, so the link is still worth a retry.
  return answer.isError() &&
         (answer.httpStatus == 400 || answer.httpStatus == 410 || answer.isMissing());
}

void UpdatesFeed::addToHistory(const Table& entries) {
  int deletions = 0, assets = 0;
  for (const Value& entry : entries.items()) {
    const bool isDeletion = LkTableUtils::derefOpt(entry, "deleted").isTrue();
    deletions += isDeletion;
    // A deleted asset counts only as a deletion, so the two counts never overlap.
    assets += !isDeletion && LkTableUtils::derefOpt(entry, "type") == Document::kAsset;
  }
  pages().add({entries.length(), deletions, assets});
}

Table UpdatesFeed::history() { return Table::list(pages().visualize("sparkline")); }

}  // namespace talvo
