/*
 * Merges a peer's new value into the local document by a three-way comparison with the agreed
 * value, and works out what has to be sent back. For an incoming document, the agreed value is
 * first corrected for an upload that may have arrived unnoticed; the merge then yields a new local
 * document and a new agreed one. Both carry the agent's notes under `_syncStatus`, such as the
 * peer's timestamp and the conflicts. The sending side reads these notes again to decide whether a
 * document may go out, and which fields the peer still lacks.
 */
#include "docstore/slots/SyncMerge.h"

#include "core/LkTableUtils.h"
#include "core/NestingLimit.h"
#include "docstore/SpecialKeys.h"
#include "docstore/slots/DocumentFormat.h"
#include "docstore/slots/HxTableMerge.h"

namespace talvo {

namespace {

// Setting a key to an absent value removes it. This happens on a copy, so the caller's document
// keeps its keys.
Table without(const Table& document, std::initializer_list<const char*> keys) {
  Table rest = document.copy();
  for (const char* key : keys) rest.set(key, {});
  return rest;
}

/// Returns a document without the notes of the store and of the sync agents.
Table contentOf(const Table& document) {
  // `_deleted`, `_localOnly` and `_serverProvidedMetadata` stay in, because the merge compares
  // them like fields.
  return without(document, {"_changeCounter", "_hash", "_slot", "_empty", "_syncStatus"});
}

// `others` is a whole `_syncStatus` table, of which only the entry of `agent` is replaced. Empty
// notes remove the entry, and the last entry removed takes `_syncStatus` with it.
Table withStatus(const Table& document, const Table& others, std::string_view agent,
                 const Table& own) {
  Table status = others.copy();
  status.set(agent, own.empty() ? Value() : Value(own));
  Table result = document.copy();
  result.set("_syncStatus", status.empty() ? Value() : Value(status));
  return result;
}

/// Returns the new agreed value after a conflict. It is the peer's new value, but a field in
/// conflict keeps its agreed value, because nobody has agreed on another.
Table restoreAgreedValuesAtConflicts(const Table& incoming, const Table& agreed,
                                     const Table& conflict) {
  // With incoming {x = 45, y = 2}, agreed {x = 44, y = 1} and conflict {x = 45}, the result is {x
  // = 44, y = 2}. A field that had no agreed value is removed.
  Table result = incoming.copy();
  for (auto [key, value] : conflict) {
    // This key is an instruction within the overlay, not a field of the document.
    if (key == "_replace") continue;
    if (value.isTable()) {
      result.set(key, restoreAgreedValuesAtConflicts(incoming[key].tableOrEmpty(),
                                                     agreed[key].tableOrEmpty(), value.table()));
    } else {
      result.set(key, agreed[key]);
    }
  }
  return result;
}

/// Returns the agreed fields, with those that the peer now has as they were sent.
Table fieldsThatArrived(const Table& incoming, const Table& sent, const Table& agreed) {
  // With agreed {x = 1, y = 1}, sent {x = 2, y = 2} and incoming {x = 2, y = 3}, the result is {x
  // = 2, y = 1}: only x is known to have arrived.
  Table result = agreed.copy();
  for (auto [key, ours] : sent) {
    const Value& theirs = incoming[key];
    if (LkTableUtils::deepEquals(theirs, ours, kDeepestNesting)) {
      result.set(key, ours);
    } else if (theirs.isTable() && ours.isTable()) {
      result.set(key, fieldsThatArrived(theirs.table(), ours.table(), agreed[key].tableOrEmpty()));
    }
  }
  // A field that was removed here and is also gone at the peer counts as an arrived removal.
  for (auto [key, value] : agreed)
    if (sent[key].isAbsent() && incoming[key].isAbsent()) result.set(key, {});
  return result;
}

}  // namespace

// A missing document has `_empty`, and a bare empty table has no `_id`, so neither counts as
// damaged.
bool SyncMerge::isDamaged(const Table& document) {
  return !document["_id"].isAbsent() && document["_changeCounter"].isAbsent() &&
         document["_empty"].isAbsent();
}

Table SyncMerge::statusOf(const Table& document, std::string_view agent) {
  return document["_syncStatus"].tableOrEmpty()[agent].tableOrEmpty();
}

// Only the keys in `change` are affected. To remove a note, callers pass {_delete = true} as its
// value.
Table SyncMerge::statusOverlay(const Value& docId, std::string_view agent, const Table& change) {
  return {{"_id", docId}, {"_slot", "main"}, {"_syncStatus", Table{{agent, change}}}};
}

Table SyncMerge::agreedAfterLostResponse(const Table& incoming, const Table& sent,
                                         const Table& agreed) {
  // Without a readable copy in the outbox, or if that copy is a deletion, there are no sent fields
  // to compare.
  if (sent["_empty"].isTrue() || sent["_deleted"].isTrue() || isDamaged(sent)) return agreed;
  Table result = fieldsThatArrived(fieldsOf(incoming), fieldsOf(sent), fieldsOf(agreed));
  // The notes must survive, since the merge looks for `_deleted` and others in the agreed value.
  for (auto [key, value] : agreed)
    if (isNote(key)) result.set(key, value);
  return result;
}

SyncMerge::Merged SyncMerge::merge(std::string_view agent, const Table& incoming, const Table& main,
                                   const Table& agreed) {
  // Somebody used the id for a document of another type before this one arrived. That document is
  // dropped.
  const Value &type = incoming["type"], &typeHere = main["type"];
  // The second call has no local type to compare, so it can't recurse again.
  if (type.isText() && typeHere.isText() && type != typeHere) return merge(agent, incoming, {}, {});

  Table theirs = contentOf(incoming);
  const Table mine = contentOf(main);
  // The missing fields of a damaged document would look like deletions made here. Against an empty
  // base they are just fields that only the peer has.
  const Table base = isDamaged(main) ? Table() : contentOf(agreed);
  // A peer that leaves out such a note hasn't deleted it. Without this step, the merge would take
  // the absence for a change and drop the local note.
  for (const char* note : {"_localOnly", "_serverProvidedMetadata"})
    if (theirs[note].isAbsent() && !base[note].isAbsent()) theirs.set(note, mine[note]);

  // `received` becomes the agent's notes in the agreed value, `own` those in the local document.
  // Old conflicts are dropped because this merge determines them anew.
  Table received = without(statusOf(incoming, agent), {"deleted"});
  Table own = without(statusOf(main, agent), {"conflicts"});
  if (!received["timestamp"].isAbsent()) own.set("timestamp", received["timestamp"]);
  // The peer may accept the document now that it has a new version.
  if (own["error"].tableOrEmpty()["permanent"].isTrue()) own.set("error", {});

  auto [result, conflict] = HxTableMerge::threeWayMerge(base, mine, theirs);
  const bool isDeletion = theirs["_deleted"].isTrue();
  // A document that has survived the deletion already survives it again when an interrupted merge
  // is repeated.
  const bool isKept =
      isDeletion && !mine["_deleted"].isTrue() && (conflict || base["_deleted"].isTrue());
  // The local document stays whole, but the peer's deletion still becomes the agreed value. That
  // is how a repeated merge finds `_deleted` in the base.
  if (isKept) {
    result = mine;
    own.set("conflicts", Table{{"_deleted", true}});
    received.set("conflicts", Table());
  } else if (conflict) {
    // If x was agreed as 44 and is now 46 here and 45 there, both documents record {x = 45}. The
    // local one keeps 46 and the agreed one 44.
    const Table record = HxTableMerge::applyOverlay(std::nullopt, conflict);
    own.set("conflicts", record);
    received.set("conflicts", record);
    theirs = restoreAgreedValuesAtConflicts(theirs, base, *conflict);
  } else if (isDeletion) {
    result.set("_deleted", true);
  }
  const Table others = main["_syncStatus"].tableOrEmpty();
  return {withStatus(DocumentFormat::withoutFieldsIfDeleted(result), others, agent, own),
          withStatus(DocumentFormat::withoutFieldsIfDeleted(theirs), others, agent, received)};
}

bool SyncMerge::isSendable(const Table& main, std::string_view agent) {
  const Value conflicts = statusOf(main, agent)["conflicts"];
  if (!conflicts.isTable() || main["_deleted"].isTrue()) return true;
  // A conflict is resolved once applying the recorded values changes nothing: {x = 45} over x = 46
  // does, over x = 45 it doesn't.
  return LkTableUtils::deepEquals(HxTableMerge::applyOverlay(main, conflicts.table()), main,
                                  kDeepestNesting);
}

std::optional<Table> SyncMerge::updateFor(std::string_view agent, const Table& outgoing,
                                          const Table& agreed) {
  const Table value = contentOf(outgoing);
  const Table status = statusOf(outgoing, agent);
  const bool isNew = agreed["_empty"].isTrue();
  Table update = value;
  Value timestamp;
  if (!isNew) {
    // With agreed x = 44, a recorded conflict x = 45 and x = 45 here, `known` ends up with 45 and
    // the overlay has no x. The document's own record is applied last, so it wins over the agreed
    // one's.
    Table known = contentOf(agreed);
    // Where the peer's value was taken over here, there is nothing to send.
    if (status["conflicts"].isTable())
      for (const Value& record : {statusOf(agreed, agent)["conflicts"], status["conflicts"]})
        known = HxTableMerge::applyOverlay(known, record.tableOrEmpty());
    update = HxTableMerge::createOverlay(known, value);
    // A difference in notes alone, other than `_deleted`, is no reason to send.
    bool hasNews = false;
    for (auto [key, change] : update) hasNews = hasNews || !isNote(key) || key == "_deleted";
    if (!hasNews) return std::nullopt;
    // The overlay builds on the agreed value, so the stamp noted there takes precedence.
    timestamp = statusOf(agreed, agent)["timestamp"];
    if (timestamp.isAbsent()) timestamp = status["timestamp"];
  }

  Table full;
  for (auto [key, field] : value)
    if (!isNote(key) || key == "_serverProvidedMetadata") full.set(key, field);
  update = update.copy();
  update.set("_id", outgoing["_id"]);
  update.set("_timestamp", timestamp.isAbsent() ? ":new:" : timestamp);
  update.set("_fullDocValue", full);
  // This is the agreed value as stored, without the conflict values that were laid over `known`.
  if (!isNew) update.set("_previouslyAgreedValue", contentOf(agreed));
  return update;
}

}  // namespace talvo
