/*
 * Translates between the documents of the sync agent and the requests of the service. To receive,
 * changedDocsP reads a page of the updates feed, and each usable entry becomes a document. To
 * send, sendUpdatesP picks a method by document type, which builds a request for requestP;
 * refusalIn then judges the answer. The result of sending is false if the service accepted the
 * change, otherwise a reason. Failed requests are also kept in a list that the peers of a Universe
 * share, for the diagnostic log.
 */
#include "sync/slots/HxZuSyncPeer.h"

#include <deque>

#include "accounts/ZuCatalogUrls.h"
#include "core/HxArguments_uuid.h"
#include "core/LkTableUtils.h"
#include "docstore/SpecialKeys.h"
#include "documents/AlbumFields.h"
#include "documents/AssetFields.h"
#include "transfers/HxZuContentTypes.h"
#include "transfers/MembershipRequest.h"
#include "transfers/UpdatesFeed.h"
#include "transfers/UploadSteps.h"
#include "transfers/ZuCentralUploadUtils.h"
#include "transfers/slots/HxZuSyncUtils.h"
#include "util/LkDate.h"
#include "util/LkIdGenerator.h"
#include "util/LkJsonEncoder.h"

namespace talvo {

namespace {

using HxZuSyncUtils::refusal;
using LkTableUtils::derefOpt;

Log& log() { return LkLogging::log("HxZuSyncPeer :: upload"); }

constexpr size_t kErrorsShown = 30;

// Belongs to the Universe and not to a peer, so failures can still be read after the peer that met
// them has closed.
struct Failures final : ModuleState {
  static Failures& current() { return Universe::current().state<Failures>(); }
  void releaseObjects() override { latest.clear(); }
  std::deque<std::pair<std::string, Value>> latest;  // with the user's id
};

// Receiving.

/// Converts an entry of the feed to a document for the sync agent. Leaves out fields that begin
/// with "_": these are notes of devices, which another member may have uploaded.
Table itemOf(const Table& entry) {
  Table item;
  Table metadata;
  // Entries come in two shapes. With a `payload`, that table holds the document's fields and the
  // rest is metadata. Without one, the fields lie side by side: from an album with `name` and
  // `updated`, the name stays in the document and `updated` moves to the metadata.
  if (entry["payload"].isTable()) {
    item = entry["payload"].table().copy();
    metadata = entry.copy();
    for (const char* key : {"payload", "_id", "type"}) metadata.set(key, {});
  } else {
    item = entry.copy();
    for (const char* key : {"created", "created_by", "id", "links", "updated"}) {
      metadata.set(key, entry[key]);
      item.set(key, {});
    }
  }
  // Has to run before the peer adds its own fields with "_" below, which it would remove as well.
  for (auto [key, value] : item)
    if (!key.isText() || key.text().starts_with('_')) item.set(key, {});
  // Set after the payload was copied, so the type of the entry wins over one inside the payload.
  item.set("type", entry["type"]);
  // The hash is taken before the id, timestamp and metadata are added, so it depends only on the
  // type and the fields. The same contents with a newer timestamp give the same hash.
  if (entry["type"] == Document::kAsset)
    metadata.set("hxZuPayloadHash", HxZuSyncUtils::hashDocValue(item));
  item.set("_id", entry["_id"]);
  item.set("_timestamp", entry["updated"]);
  item.set("_serverProvidedMetadata", metadata);
  if (entry["deleted"].isTrue()) item.set("_deleted", true);
  return item;
}

Table answerFrom(const Table& page) {
  const Table entries = page["updates"].tableOrEmpty();
  // The history gets the entries as they came, including those that are skipped below.
  UpdatesFeed::addToHistory(entries);
  Table answer;
  // A malformed link would end the sync of this catalog for good, so it is ignored.
  if (const Value next = derefOpt(page, "links", "next", "href");
      next.isText() && next.text().starts_with('/'))
    answer.set("continueFrom", next);
  // Skips an entry without a valid id or a textual `updated`, which become `_id` and `_timestamp`.
  // The other entries of the page still count.
  for (const Value& entry : entries.items())
    if (HxArguments_uuid::isUuid(derefOpt(entry, "_id")) && entry.table()["updated"].isText())
      answer.append(itemOf(entry.table()));
  return answer;
}

// Sending.

/// Returns the whole current table, with marks for the fields that the change has removed from it.
Table wholeWithRemovals(const Table& whole, const Table& change) {
  // If the whole table is {u1: true} and the change marks u2 with `_delete`, the result is {u1:
  // true, u2: {_delete: true}}. Without the mark, the removal couldn't be seen from the whole
  // table, as u2 is simply missing there.
  Table result = whole.copy();
  for (auto [key, value] : change) {
    if (key.isNumber()) continue;  // a list is sent as it is
    if (hasMark(value, "_delete")) {
      result.set(key, value);
    } else if (value.isTable() && whole[key].isTable()) {
      result.set(key, wholeWithRemovals(whole[key].table(), value.table()));
    }
  }
  return result;
}

/// Completes a changed position with the known one. If latitude or longitude is still missing,
/// leaves out both.
Table wholePosition(const Table& position, const Value& known) {
  // A change of only the latitude to 60, with 59 and 10 known, becomes latitude 60 and longitude
  // 10.
  Table result = position.copy();
  for (const char* key : {"latitude", "longitude", "altitude"})
    if (position[key].isAbsent()) result.set(key, derefOpt(known, key));
  // Half a position is dropped, but an altitude stays.
  if (result["latitude"].isAbsent() || result["longitude"].isAbsent())
    for (const char* key : {"latitude", "longitude"}) result.set(key, {});
  return result;
}

std::string jsonOf(const Table& fields) {
  return LkJsonEncoder::encodeZuUploadJson(Upload::withNulls(fields));
}

// An empty result means that the membership names no valid album or photo, and the caller must not
// build a path from it.
std::string idIn(const Value& membership, const char* of) {
  const Value id = derefOpt(membership, of, "_id");
  return HxArguments_uuid::isUuid(id) ? std::string(id.text()) : "";
}

}  // namespace

HxZuSyncPeer::HxZuSyncPeer(HxZuCatalog catalog, Options options)
    : catalog_(std::move(catalog)), options_(options) {}

// Without a text in `since`, the feed is read from its beginning.
Promise<Table> HxZuSyncPeer::changedDocsP(const Value& since) {
  return readFeedP(since.textOrEmpty());
}

// Takes the link by value, because the coroutine still needs it after waiting for the answer.
Promise<Table> HxZuSyncPeer::readFeedP(std::string link) {
  const ServiceAnswer answer =
      co_await settled(catalog_.getP(link.empty() ? catalog_.catalogHref() + "/updates" : link,
                                     {.requestHeaders = {{"Content-Type", "application/json"}}}));
  if (answer.isData()) co_return answerFrom(UpdatesFeed::pageIn(answer.body()));
  LkLogging::log("HxZuSyncPeer :: download").error("the feed can't be read: %s", answer.reason());
  // Starts over from the beginning if the service refuses the link. This happens at most once,
  // since the second call has an empty link. Other failures are reported instead, so the place in
  // the feed isn't given up for them.
  if (!link.empty() && UpdatesFeed::isRefused(answer)) co_return readFeedP("");
  co_return Outcome::error(answer.reason());
}

Promise<Table> HxZuSyncPeer::sendUpdatesP(const Table& updates) {
  // Each handler holds a reference to the peer, which therefore lives as long as the handlers do.
  auto by = [self = Ref(this)](Refusal (HxZuSyncPeer::*sendP)(const Table& update)) {
    return [self, sendP](const Table& update) { return ((*self).*sendP)(update); };
  };
  // Changes of the catalog's own document and of the automatic import's notes aren't uploaded.
  return HxZuSyncUtils::sendUpdatesP_imp(updates,
                                         {{"asset", by(&HxZuSyncPeer::sendAssetP)},
                                          {"album", by(&HxZuSyncPeer::sendAlbumP)},
                                          {"album_asset", by(&HxZuSyncPeer::sendMembershipP)},
                                          {"catalog", nullptr},
                                          {"autoImport", nullptr}});
}

HxZuSyncPeer::Refusal HxZuSyncPeer::sendAssetP(const Table& update) {
  const std::string path = catalog_.catalogHref() + "/assets/" + update["_id"].toText();
  if (update["_deleted"].isTrue()) return requestP({"DELETE", path});
  // Refused without asking the service: a document marked as new has to bring at least its width.
  if (update["_timestamp"] == ":new:" && update["width"].isAbsent()) {
    log().error("Attempt to upload incomplete doc value as new: %s", update);
    return Outcome::data(refusal("Apparently incomplete 'new' delta"));
  }

  const Table full = update["_fullDocValue"].tableOrEmpty();
  Table payload = fieldsOf(update);
  // A changed table is sent whole. If a favourite for u2 is added beside u1, the update holds only
  // u2, but the payload gets both. A field that is no longer a table in the full document is left
  // out. The loop runs over a separate result of fieldsOf, so it can change the payload meanwhile.
  for (auto [key, value] : fieldsOf(update))
    if (value.isTable() && !hasMark(value, "_delete"))
      payload.set(key, full[key].isTable()
                           ? Value(wholeWithRemovals(full[key].table(), value.table()))
                           : Value());
  // Comes after the loop, so it sees the merged table. A mark that deletes the whole location
  // passes unchanged.
  if (const Value& position = payload["location"];
      position.isTable() && !hasMark(position, "_delete"))
    payload.set("location", wholePosition(position.table(), full["location"]));

  // Made anew on each call, so a repeated attempt is sent as a revision of its own.
  const std::string revision = LkIdGenerator::uuidInLowercaseHex();
  Table body{{"user_id", catalog_.zuUserId()}, {"payload", payload}};
  // A template in the full document leads to a further revision of that photo. Without one, the
  // revision goes below the asset's own path and also has to state its subtype, where anything but
  // a video counts as "jpeg".
  if (auto href = AssetFields::childRevisionTemplate.in(full))
    return requestP({"PUT", ZuCatalogUrls::withId(*href, "{revision_id}", revision), jsonOf(body)});
  body.set("subtype",
           HxZuContentTypes::isVideo(AssetFields::contentType.in(full)) ? "video" : "jpeg");
  return requestP({"PUT", path + "/revisions/" + revision, jsonOf(body)});
}

HxZuSyncPeer::Refusal HxZuSyncPeer::sendAlbumP(const Table& update) {
  const std::string path = catalog_.catalogHref() + "/albums/" + update["_id"].toText();
  if (update["_deleted"].isTrue()) return requestP({"DELETE", path});
  Table fields = fieldsOf(update);
  fields.set("type", {});
  const Table full = update["_fullDocValue"].tableOrEmpty();
  // The creation date from the service tells whether it knows the album: if so, the changed fields
  // are sent with POST, otherwise PUT creates it.
  const bool isKnown = Document::createdOnService.in(full).has_value();
  return requestP({isKnown ? "POST" : "PUT", path, jsonOf(fields)});
}

HxZuSyncPeer::Refusal HxZuSyncPeer::sendMembershipP(const Table& update) {
  const bool isDeletion = update["_deleted"].isTrue();
  // A deletion takes the ids from the value last agreed with the service, an addition from the
  // current document.
  const Value& membership = update[isDeletion ? "_previouslyAgreedValue" : "_fullDocValue"];
  const std::string album = idIn(membership, "album"), asset = idIn(membership, "asset");
  if (album.empty() || asset.empty()) {
    if (isDeletion)
      log().warn("unable to find asset ID or album ID in previously agreed value %s", membership);
    // Reported as accepted, although nothing is sent, because no request can be built without both
    // ids.
    return Outcome::data(false);
  }
  const std::string path = catalog_.catalogHref() + "/albums/" + album + "/assets";
  if (isDeletion) return requestP({"DELETE", path + "?asset_ids=" + asset});
  // Placed after the deletion, so the option holds back additions only.
  if (options_.suppressAlbumAssetUploads) return Outcome::data(false);
  const std::string id = update["_id"].toText();
  // The membership's own id goes along so that refusalIn can tell it from one made by another
  // device.
  return requestP({"PUT", path, MembershipRequest::body({{id, asset}}), id});
}

HxZuSyncPeer::Refusal HxZuSyncPeer::requestP(Request request) {
  // Once this peer has closed, another agent may be sending later edits.
  if (hasBeenOrWillBeClosed()) co_return "The sync has ended";
  // Only deletions have an empty body, and refusalIn recognises them by it.
  const Value body = request.body.empty() ? Value() : Value(request.body);
  const ServiceAnswer answer = co_await settled(
      catalog_.putP(request.path, body, ZuCentralUploadUtils::jsonOptions(request.method)));
  const Value refusal = refusalIn(request, answer);
  if (refusal == false) co_return refusal;
  log().error("%s %s failed: %s", request.method, request.path, answer.reason());
  auto& latest = Failures::current().latest;
  latest.emplace_back(catalog_.zuUserId(),
                      Table{{"time", LkDate::timeInIso8601FormatWithTimeZone()},
                            {"method", request.method},
                            {"url", request.path},
                            {"headers", answer.info()},
                            {"body", request.body}});
  // Keeps the newest 30 failures: the 31st pushes out the oldest.
  if (latest.size() > kErrorsShown) latest.pop_front();
  co_return refusal;
}

/// Returns the reason why the service refused the request, or false if it accepted it.
Value HxZuSyncPeer::refusalIn(const Request& request, const ServiceAnswer& answer) {
  if (!answer.isData()) return answer.message();
  // Only additions to an album carry a membership id; removals skip this part. One membership is
  // sent per request, so the first refusal is the only one that matters.
  if (!request.membership.empty()) {
    const MembershipRequest::Answer memberships(answer.body());
    const auto& refused = memberships.refused;
    const int code = refused.empty() ? 0 : refused[0].code;
    if (memberships.isAlbumGone || code == 1000)
      return Table{{"message", "The photo or its album isn't on the service"}, {"isEarly", true}};
    // For code 1002 the answer names the membership that exists already. If m1 was sent and m2
    // exists, m2 replaces it. If m1 itself exists, an earlier request got through, and the checks
    // below decide.
    if (const Value there = code == 1002 ? refused[0].existing["_id"] : Value();
        there.isText() && there != request.membership)
      return Table{{"message", "Another device has put it there"}, {"replacedBy", there}};
    if (code != 0 && code != 1002)
      return refusal("Got error " + std::to_string(code) + " for a photo in an album");
  }
  const bool isDeletion = request.body.empty();
  // Deleting something that the service doesn't have counts as success, so a repeated deletion
  // succeeds too.
  if (answer.isStored() || (isDeletion && answer.isMissing())) return false;
  // A photo or album that somebody has deleted comes with the next updates. Any other may have been
  // denied only for a moment.
  if (!isDeletion && answer.isMissing())
    return Table{{"message", "The service doesn't have it"}, {"isEarly", true}};
  // Deletions and passing failures give the plain reason. Only a lasting refusal of an upload gets
  // the table below, with the service's result code and any record it sent.
  if (isDeletion || !answer.isLastingRefusal()) return answer.reason();
  Table refused = refusal("Upload rejected");
  refused.set("resultCode", answer.header("X-Result-Code"));
  if (const Table record = answer.serviceError().record; !record.empty())
    refused.set("resultData", record);
  return refused;
}

// Filters the shared list by user but not by catalog, so failures from other catalogs of the same
// user appear too.
Table HxZuSyncPeer::diagnosticLogEntries() {
  Table errors;
  for (const auto& [userId, failure] : Failures::current().latest)
    if (userId == catalog_.zuUserId()) errors.append(failure);
  Table entries = catalog_.describe();
  entries.set("syncHistory", UpdatesFeed::history());
  entries.set("recentErrors", errors);
  return entries;
}

}  // namespace talvo
