/*
 * Hashes a document's content, and sends updates one after the other with the upload function for
 * their type. An upload function answers false if there is nothing to report, and otherwise gives
 * a reason. The reasons are collected by document id, so an empty result means that nothing was
 * refused.
 */
#include "transfers/slots/HxZuSyncUtils.h"

#include "core/LkLogging.h"
#include "core/LkTableArchiving.h"
#include "core/LkTableUtils.h"
#include "util/HxDigest.h"

namespace talvo {

std::string HxZuSyncUtils::hashDocValue(const Table& document) {
  Table content = document.copy();
  // The hash itself is stored in _serverProvidedMetadata, so it would no longer fit if that key
  // counted.
  for (const char* key : {"_serverProvidedMetadata", "_id", "_slot", "_hash", "_changeCounter",
                          "_localOnly", "_timestamp", "_syncStatus"})
    content.set(key, {});
  LkLogging::log("HxZuSyncUtils :: hashDocValue").info("%s", content);
  return HxDigest::digest(LkTableArchiving::simpleTableToChunkString(content), "SHA1").hex;
}

// The mark sets such a refusal apart from a failed upload, which is reported as plain text.
Table HxZuSyncUtils::refusal(std::string_view message) {
  return {{"message", message}, {"permanent", true}};
}

namespace {

using namespace HxZuSyncUtils;

Promise<Value> sendOneP(const Table& update, const Uploads& uploads) {
  Value type = LkTableUtils::derefOpt(update, "_fullDocValue", "type");
  // An update without a type in its full value can still be matched by the value agreed before.
  if (type.isAbsent()) type = LkTableUtils::derefOpt(update, "_previouslyAgreedValue", "type");
  if (type.isAbsent() && update["_deleted"].isTrue()) return Outcome::data(false);
  if (!type.isText())
    return Outcome::data(refusal("Can not upload documents without a 'type' member"));
  auto found = uploads.find(type.text());
  if (found == uploads.end())
    return Outcome::data(refusal("No upload function for doc type " + type.toText()));
  // An entry without a function means that the type is skipped without a refusal.
  return found->second ? found->second(update) : Outcome::data(false);
}

// Both parameters are taken by value, because the coroutine may still run after the caller's
// objects are gone.
Promise<Table> sendAllP(Table updates, Uploads uploads) {
  Table refusals;
  for (const Value& update : updates.items()) {
    // A failure becomes an outcome here, so the updates after it are still sent.
    const Outcome outcome = co_await settled(sendOneP(update.table(), uploads));
    const Value reason = outcome.isData() ? outcome[0] : Value(outcome.message());
    if (reason == false) continue;
    const Value& id = update.table()["_id"];
    LkLogging::log("HxZuSyncPeer :: upload")
        .warn("Document ID %s failed with message %s", id, reason);
    refusals.set(id, reason);
  }
  co_return refusals;
}

}  // namespace

Running<Table> HxZuSyncUtils::sendUpdatesP_imp(const Table& updates, const Uploads& uploads) {
  return sendAllP(updates, uploads);
}

}  // namespace talvo
