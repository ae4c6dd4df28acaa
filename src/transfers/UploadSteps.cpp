/*
 * Works out which local edits of a document are still unsent, and records them in the document
 * before they are sent. `payload` subtracts the uploaded values from the local overlay, and
 * `sendP` has `recordPendingP` store the result before the PUT. These methods read `document` and
 * `localOverlay` as snapshots, so both must be filled in first.
 */
#include "transfers/UploadSteps.h"

#include "accounts/ZuCatalogUrls.h"
#include "core/JsonNull.h"
#include "core/LkTableUtils.h"
#include "docstore/SpecialKeys.h"
#include "reactive/HxIdle_promises.h"
#include "transfers/HxZuDownloadTask.h"
#include "util/brisko.h"

namespace talvo {

namespace {

/// Removes from the payload what was sent already.
void subtract(Table& payload, const Table& sent) {
  // Only equal values are dropped. With {a = 2, b = {c = 3, d = 4}} in the payload and {a = 1, b =
  // {c = 3}} sent, {a = 2, b = {d = 4}} remains.
  for (auto [key, value] : sent) {
    const Value& mine = payload[key];
    if (mine.isTable() && value.isTable()) {
      Table rest = mine.table();
      subtract(rest, value.table());
      // A nested table with nothing left goes too, so that a fully sent payload ends up empty.
      if (rest.empty()) payload.set(key, {});
    } else if (mine == value) {
      payload.set(key, {});
    }
  }
}

Upload::Edit unansweredAt(const Value& position, const Table& payload) {
  Upload::Edit edit;
  kUnansweredValues.set(edit.overlay, Table{{position, payload}});
  return edit;
}

void markNulls(Table& table) {
  for (auto [key, value] : table) {
    // The mark is checked before the descent, because a marked value is itself a table and has to
    // be replaced as a whole.
    if (hasMark(value, "_delete")) {
      table.set(key, JsonNull::value());
    } else if (value.isTable()) {
      Table inner = value.table();
      markNulls(inner);
    }
  }
}

}  // namespace

Upload::Upload(const ZuCentralUploadTask::Arguments& arguments)
    : arguments(arguments),
      docUrl(arguments.catalogUrl + "/" + arguments.docType + "s/" + arguments.docId),
      baseUrl(ZuCatalogUrls::baseServerUrl()) {}

std::string Upload::latestRevision() const {
  constexpr size_t kLength = 32;
  const auto link = AssetFields::latestRevisionLink.href.in(document);
  // The last 32 characters of the link are taken as the revision id. A link that isn't longer than
  // that is passed over.
  if (link && link->size() > kLength) return std::string(link->substr(link->size() - kLength));
  // This id counts only if the document has uploaded values. Without them, the revision may never
  // have reached the service.
  const auto made = AssetFields::centralRevisionId.in(document);
  return made && Document::uploadedValues.in(document) ? std::string(*made) : "";
}

Running<void> Upload::applyOverlayP(const Table& overlay) const {
  return applyOverlaysP({{overlay}});
}

Running<void> Upload::applyOverlaysP(const std::vector<Edit>& edits) const {
  Table list;
  for (const Edit& edit : edits) {
    Table entry{
        {"docType", arguments.docType}, {"docId", arguments.docId}, {"overlay", edit.overlay}};
    if (edit.onlyWhile)
      entry.set("onlyWhile",
                Table{{"field", edit.onlyWhile->path()}, {"value", edit.onlyWhile->in(document)}});
    list.append(entry);
  }
  return arguments.docStore->applyOverlaysP(list);
}

Running<void> Upload::setServerValueP(const Table& value) const {
  return arguments.docStore->setServerValueP(arguments.docType, arguments.docId, value);
}

Table Upload::payload() const {
  // `subtract` changes nested tables in place, so it needs a deep copy to leave `localOverlay`
  // intact.
  Table payload = LkTableUtils::deepCopy(fieldsOf(localOverlay));
  if (auto sent = Document::uploadedValues.in(localOverlay)) subtract(payload, *sent);
  return payload;
}

// Writes the record in two edits, first a `_delete` mark and then the payload. Overlays are
// merged, so without the first edit, fields of a replaced record would survive among the new ones.
Promise<Value> Upload::recordPendingP(Table payload) const {
  // Two records put the next one at position 3. Five give min(6, 5) = 5, so the last is
  // overwritten and the list stops growing.
  constexpr size_t kMost = 5;
  const Table unanswered = kUnansweredValues.in(localOverlay).value_or(Table());
  // An equal payload may be on record from an earlier try. The absent position then tells `sendP`
  // that this record isn't its own to remove.
  const bool isKnown = std::ranges::any_of(unanswered.items(), [&](const Value& sent) {
    return LkTableUtils::deepEquals(sent, payload, brisko::kDeepest);
  });
  if (isKnown) co_return Value();
  // After many failures, the latest record replaces the one before.
  const size_t position = std::min(unanswered.length() + 1, kMost);
  // What can't be recorded, as on a full disk, isn't sent: it would come back as another device's
  // edit.
  co_await applyOverlaysP(
      {unansweredAt(position, {{"_delete", true}}), unansweredAt(position, payload)});
  co_return Value(position);
}

HttpResult Upload::sendP(Table payload, std::string url, std::string body,
                         HttpOptions options) const {
  const Value position = co_await recordPendingP(payload);
  // A failure is caught as an answer here, so that the record can be dealt with before the caller
  // gets the result.
  const ServiceAnswer answer = co_await settled(putP(url, body, options));
  // If the payload may have arrived, the record stays. A failure to remove it is ignored, so that
  // the caller still gets the service's answer.
  if (position.isNumber() && answer.isSurelyNotStored())
    (void)co_await settled(applyOverlaysP({unansweredAt(position, {{"_delete", true}})}));
  co_return Outcome(answer);
}

HttpResult Upload::reloadP(const Table& payload) const {
  return HxZuDownloadTask::reloadDocumentP({.docStore = arguments.docStore,
                                            .indexStore = arguments.indexStore,
                                            .zuUser = arguments.zuUser},
                                           arguments.docType, docUrl, payload);
}

Table Upload::withNulls(const Table& payload) {
  // The caller's payload keeps its `_delete` marks, which its record in the document needs.
  Table body = LkTableUtils::deepCopy(payload);
  markNulls(body);
  return body;
}

Promise<void> Upload::idleP() { return Promise<void>(HxIdle::onIdleP()); }

Promise<void> Upload::markUploadedP() {
  LkLogging::log("ZuCentralUploadTask")
      .debug("nothing to upload for %s ID %s", arguments.docType, arguments.docId);
  if (Document::metadataUploadStatus.in(document) == "uploaded") return idleP();
  // Nothing is sent, but the mark is a write to the document, so this upload no longer counts as
  // one that did nothing.
  nop = false;
  return applyOverlayP({{"_zuMetadataUploadStatus", "uploaded"}});
}

}  // namespace talvo
