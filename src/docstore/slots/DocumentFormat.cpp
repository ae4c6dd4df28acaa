/*
 * Turns documents into the form in which the slot store keeps them, and back. prepare checks a
 * document and splits it into a body, which holds the fields and _deleted, and an annotation with
 * the other underscore keys; both become text with a SHA1 hash. read joins the two again and adds
 * the address, the counter and the hash of the body. The schema keeps contents apart from the
 * documents that refer to them by hash, so equal contents need one row.
 */
#include "docstore/slots/DocumentFormat.h"

#include <algorithm>
#include <cmath>

#include "core/Contains.h"
#include "core/Format.h"
#include "core/LkTableArchiving.h"
#include "database/LkDatabaseSchema.h"
#include "docstore/Nesting.h"
#include "docstore/SpecialKeys.h"
#include "util/LkData.h"
#include "util/LkStringUtils.h"

namespace talvo::DocumentFormat {

namespace {

enum class Level : bool { top, nested };

void checkTextKey(std::string_view key, Level level) {
  constexpr std::string_view kMetaKeys[] = {
      "_id", "_deleted", "_localOnly", "_merge", "_serverProvidedMetadata", "_syncStatus"};
  if (key.empty()) throw Error("value contains empty string as key");
  bool isNote = key[0] == '_';
  if (level == Level::nested) {
    // Nested keys may be any text, such as names of keywords and people. Only the marks of overlays
    // are reserved.
    if (!LkStringUtils::isPrintable(key))
      throw Error(formatText("value contains key that is no printable text (%s)", key));
    isNote = key == "_delete" || key == "_replace";
  } else if (!std::ranges::all_of(key, [](char c) { return c >= ' ' && c <= '~'; })) {
    throw Error(formatText("value contains k with non-ASCII characters (%s)", key));
  }
  // The two overlay marks aren't among kMetaKeys, so a nested one ends here. At the top
  // "_syncStatus" passes and "_foo" is refused, while "_foo" in a nested table is an ordinary key.
  if (isNote && !contains(kMetaKeys, key))
    throw Error(formatText("value contains key with leading underscore (%s)", key));
}

void checkKey(const Value& key, Level level) {
  if (key.isText()) return checkTextKey(key.text(), level);
  if (!key.isNumber())
    throw Error(formatText("key %s is of type %s, must be string%s", key, key.kindName(),
                           level == Level::nested ? " or number" : ""));
  if (level == Level::top) throw Error("numeric keys not allowed at top level of doc value");
  if (std::isinf(key.number())) throw Error(formatText("key %s is an invalid number", key));
}

/// `levels` is how many levels of tables the value may have.
void checkEntry(const Value& key, const Value& value, Level level, int levels) {
  checkKey(key, level);
  if (value.isTable()) {
    // Stops before descending, which also bounds the recursion. With levels = 1 a table of plain
    // values passes and a table inside it is refused.
    if (levels == 0) Nesting::refuse();
    for (auto [innerKey, innerValue] : value.table())
      checkEntry(innerKey, innerValue, Level::nested, levels - 1);
  } else if (value.isNumber()) {
    if (!std::isfinite(value.number()))
      throw Error(formatText("value %s is an invalid number", value));
  } else if (!value.isText() && !value.isBoolean()) {
    throw Error(formatText("value at key %s is of type %s (must be scalar or table)", key,
                           value.kindName()));
  }
}

// read unarchives an empty part like the others, so the constant has to remain the text of an
// empty table.
Part archived(const Table& part) {
  // Most documents have no annotation.
  static const Part kEmpty = {LkData::digest("{\n}", "SHA1"), "{\n}"};
  if (part.empty()) return kEmpty;
  std::string archive = LkTableArchiving::simpleTableToChunkString(part);
  return {LkData::digest(archive, "SHA1"), archive};
}

std::string nonEmptyText(std::string_view operation, const Table& document, const char* key) {
  const Value& value = document[key];
  if (!value.isText() || value.text().empty())
    throw Error(formatText("HxDocStoreImp:%s: %s must be non-empty string", operation, key));
  return std::string(value.text());
}

Table unarchived(std::string_view archive) {
  return LkTableArchiving::simpleTableFromChunkString(archive).valuesOrThrow()[0].table();
}

}  // namespace

Address addressOf(std::string_view operation, const Table& document) {
  return {nonEmptyText(operation, document, "_id"), nonEmptyText(operation, document, "_slot")};
}

// The zero byte keeps pairs apart that would otherwise join to the same text, such as "ab" with
// "c" and "a" with "bc". This holds as long as the id contains no zero byte.
std::string keyOf(std::string_view id, std::string_view slot) {
  std::string key(id);
  return (key += '\0').append(slot);
}

Prepared prepare(std::string_view operation, const Table& document) {
  Prepared prepared;
  prepared.address = addressOf(operation, document);
  prepared.expectedHash = document["_hash"];
  prepared.expectedChangeCounter = document["_changeCounter"];

  bool isDeleted = document["_deleted"].isTrue();
  Table body;
  Table annotation;
  for (auto [key, value] : document) {
    // These keys are kept outside the archives, and read sets them anew. The hash of a body thus
    // doesn't depend on where or when it was stored.
    if (key == "_id" || key == "_slot" || key == "_hash" || key == "_changeCounter") continue;
    // Has to come before key.text()[0] below, because it refuses numeric and empty keys, which
    // have no first character.
    checkEntry(key, value, Level::top, Nesting::levelsUnder(key));
    bool isField = key.text()[0] != '_';
    // _deleted itself belongs to the body, so deleting a document changes its hash. {n = 1,
    // _localOnly = {}} gives the body {n = 1} and the annotation {_localOnly = {}}.
    if (isField && isDeleted) throw Error("body must be empty if _deleted is true");
    (isField || key == "_deleted" ? body : annotation).set(key, value);
  }
  prepared.body = archived(body);
  prepared.annotation = archived(annotation);
  return prepared;
}

Table withoutFieldsIfDeleted(const Table& document) {
  if (!document["_deleted"].isTrue()) return document;
  Table notes;
  for (auto [key, value] : document)
    if (isNote(key)) notes.set(key, value);
  return notes;
}

Table read(std::string_view id, std::string_view slot, int64_t changeCounter,
           std::string_view bodyHash, std::string_view body, std::string_view annotation) {
  Table document = unarchived(body);
  for (auto [key, value] : unarchived(annotation)) document.set(key, value);
  // Set last, so that the values of the row win over keys of the same name in the archives. _hash
  // covers the body alone and stays the same when just the annotation changes.
  document.set("_id", id);
  document.set("_slot", slot);
  document.set("_changeCounter", changeCounter);
  document.set("_hash", bodyHash);
  return document;
}

// Stands for an address without a document. prepare refuses the key _empty, so this table can't be
// written back as it is.
Table emptyDocument(std::string_view id, std::string_view slot) {
  return {{"_id", id}, {"_slot", slot}, {"_empty", true}};
}

LkDatabaseSchema schema() {
  LkDatabaseSchema schema("1.0");
  schema.useWAL().useAlone();
  // Never change the text of a table here: the store would refuse every existing database, because
  // the documents in it may not be dropped.
  schema.addTable("CREATE TABLE bodyContent( bodyContentHash UNIQUE NOT NULL, value NOT NULL )");
  schema.addTable(
      "CREATE TABLE annotationContent( annotationContentHash UNIQUE NOT NULL, value NOT NULL )");
  schema.addTable(
      "CREATE TABLE documents( docId NOT NULL, slotName NOT NULL, changeCounter NOT NULL, "
      "bodyContentHash NOT NULL, annotationContentHash NOT NULL )");
  schema.addTable("CREATE TEMPORARY TABLE TEMP_docIds( docId )");
  // Allows one row per id and slot.
  schema.addIndex("CREATE UNIQUE INDEX documents_docId_slotName ON documents( docId, slotName )");
  // This index and the next find the documents that refer to a content without a scan of the
  // table.
  schema.addIndex("CREATE INDEX documents_bodyContentHash ON documents( bodyContentHash )");
  schema.addIndex(
      "CREATE INDEX documents_annotationContentHash ON documents( annotationContentHash )");
  // Descending, so that the latest changes can be read first without sorting.
  schema.addIndex(
      "CREATE INDEX documents_changeCounter ON documents( changeCounter DESC, slotName )");
  return schema;
}

}  // namespace talvo::DocumentFormat
