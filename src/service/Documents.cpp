/*
 * Keeps assets, albums, spaces, comments and memberships as rows of one table, and gives them to
 * clients as JSON. change() and remove() end in write(), which gives the document a new `updated`,
 * unless there was nothing to change. page() reads in the order of that time, so a client that
 * names the last time it knows gets what has changed since. A deleted document stays as an almost
 * empty row, so that clients hear of the deletion in the same way.
 */
#include "service/Documents.h"

#include "core/LkTableUtils.h"
#include "core/NestingLimit.h"
#include "util/Json.h"

namespace talvo::cloud {

namespace {

/// The size in bytes at which a page ends. Clients refuse pages that are several times larger.
constexpr size_t kLargestPage = 8 << 20;
constexpr size_t kLargestDocument = 1 << 20;

// documentOf() and page() read these columns by number, and write() inserts them by position, so
// the order has to be the same in all three. The space at the end separates the condition that
// select() adds.
constexpr std::string_view kSelect =
    "SELECT catalog, id, type, created, updated, deletedBy, container, item, value FROM documents ";

std::string select(std::string_view condition) {
  return std::string(kSelect) + std::string(condition);
}

Document documentOf(const HxSQLiteStatement& row) {
  auto text = [&](int column) { return std::string(row.text(column)); };
  return {.catalog = text(0),
          .id = text(1),
          .type = text(2),
          .created = text(3),
          .updated = text(4),
          .deletedBy = text(5),
          .container = text(6),
          .item = text(7),
          .value = Json::to_value(row.text(8)).table()};
}

std::optional<Document> firstOf(HxSQLiteStatement& rows) {
  return rows.step() ? std::optional(documentOf(rows)) : std::nullopt;
}

std::vector<Document> allOf(HxSQLiteStatement& rows) {
  std::vector<Document> documents;
  while (rows.step()) documents.push_back(documentOf(rows));
  return documents;
}

// Checks the characters, not the form, so "2024" passes, and so does an empty text, which means
// from the beginning. updates() may put this text back into a link as it is, which these
// characters allow.
bool isTime(std::string_view text) {
  return text.size() <= 40 && text.find_first_not_of("0123456789-:.TZ") == text.npos;
}

}  // namespace

std::string Document::address() const {
  if (type == "comment") return catalogAddress() + "/assets/" + item + "/comments/" + id;
  if (type == "album_asset")
    return catalogAddress() + "/albums/" + container + "/assets?asset_ids=" + item;
  // A membership in a space has no address of its own and leads to the space. That of an asset in
  // an album names both: asset b in album a gives "/albums/a/assets?asset_ids=b".
  if (type == "space_asset" || type == "space_album")
    return catalogAddress() + "/spaces/" + container;
  return catalogAddress() + "/" + type + "s/" + id;
}

Documents::Documents(Storage& storage, const std::string& url, size_t pageSize, Routes& routes)
    : storage_(storage), url_(url), pageSize_(pageSize) {
  const std::string catalog = "/v1.0/catalogs/{catalog}";
  routes.add(Access::member, "GET " + catalog + "/updates", this, &Documents::updates);
  for (const char* type : {"album", "space"}) {
    routes.add(Access::member, "GET " + catalog + "/" + type + "s",
               [this, type](const Exchange& exchange) { return list(exchange, type); });
  }
  for (std::string type : {"asset", "album", "space"}) {
    routes.add(Access::member, "GET " + catalog + "/" + type + "s/{document}",
               [this, type](const Exchange& exchange) {
                 return answerWith(get(exchange.id("catalog"), exchange.id("document"), type));
               });
  }
}

// Reading.

std::optional<Document> Documents::find(std::string_view catalog, std::string_view id) {
  // Finds deleted documents too, unlike the overload with a type.
  static const std::string kSql = select("WHERE catalog = ? AND id = ?");
  return storage_.database().encodeResults(kSql, firstOf, catalog, id);
}

std::optional<Document> Documents::find(std::string_view catalog, std::string_view id,
                                        std::string_view type) {
  auto document = find(catalog, id);
  if (document && (document->isDeleted() || document->type != type)) return std::nullopt;
  return document;
}

Document Documents::get(std::string_view catalog, std::string_view id, std::string_view type) {
  auto document = find(catalog, id, type);
  if (!document) refuseAsUnknown("There is no such " + std::string(type));
  return std::move(*document);
}

std::optional<Document> Documents::findMembership(std::string_view catalog, std::string_view type,
                                                  std::string_view item,
                                                  std::optional<std::string_view> container) {
  // Without a container, ifnull() compares the column with itself, so a membership in whichever
  // container matches, and the first row found is returned.
  static const std::string kSql = select(
      "WHERE catalog = ?1 AND type = ?2 AND item = ?3 AND container = ifnull( ?4, container ) "
      "AND deletedBy = ''");
  return storage_.database().encodeResults(kSql, firstOf, catalog, type, item, container);
}

std::vector<Document> Documents::all(std::string_view catalog) {
  static const std::string kSql = select("WHERE catalog = ? AND deletedBy = ''");
  return storage_.database().encodeResults(kSql, allOf, catalog);
}

Documents::Page Documents::page(const Exchange& exchange, std::string_view type) {
  std::string since = exchange.query("updated_since");
  if (!isTime(since)) refuseAsInvalid();
  // Updates include deleted documents, so that clients can drop them; lists leave them out. The
  // comparison is strict, so the document that ended one page doesn't begin the next.
  static const std::string kAll = select("WHERE catalog = ? AND updated > ? ORDER BY updated");
  static const std::string kOfType =
      select("WHERE catalog = ? AND updated > ? AND type = ? AND deletedBy = '' ORDER BY updated");
  auto read = [this](HxSQLiteStatement& rows) {
    Page page{.documents = {}, .isLast = false};
    // The size grows after a document is in, so even a large one gets through, and the values of a
    // page stay below 9 MiB, as write() limits each to 1 MiB. At the other limit, one more step()
    // tells whether more follow: with a pageSize_ of 100 and 100 rows, the 101st step finds none
    // and isLast is true. A page that ends by its size has isLast false even if nothing follows.
    for (size_t size = 0; size < kLargestPage; size += rows.text(8).size()) {
      page.isLast = !rows.step();
      if (page.isLast || page.documents.size() == pageSize_) break;
      page.documents.push_back(documentOf(rows));
    }
    return page;
  };
  const std::string& catalog = exchange.id("catalog");
  return type.empty() ? storage_.database().encodeResults(kAll, read, catalog, since)
                      : storage_.database().encodeResults(kOfType, read, catalog, since, type);
}

HttpResponse Documents::updates(const Exchange& exchange) {
  Table entries;
  // Without new documents the client gets its own time back. If it sent none, the catalog's
  // creation stands in below, so the next link has a time to start from.
  std::string last = exchange.query("updated_since");
  for (const Document& document : page(exchange, "").documents) {
    entries.append(entryOf(document));
    last = document.updated;
  }
  if (last.empty()) {
    auto row = storage_.database().exec("SELECT created FROM catalogs WHERE id = ?",
                                        exchange.id("catalog"));
    last = (*row)["created"].toText();
  }
  return jsonAnswer(
      200, Table{{"base", url_},
                 {"updates", entries},
                 {"last_updated", last},
                 {"links", Table{{"next", linkTo(exchange.path + "?updated_since=" + last)}}}});
}

HttpResponse Documents::list(const Exchange& exchange, const char* type) {
  Table entries;
  Page page = this->page(exchange, type);
  for (const Document& document : page.documents) entries.append(entryOf(document));
  Table answer{{"base", url_}, {std::string(type) + "s", entries}};
  // Unlike updates(), a list has an end and then gives no next link. back() needs a document,
  // which a page before the last one has unless pageSize_ is 0.
  if (!page.isLast) {
    const std::string next = exchange.path + "?updated_since=" + page.documents.back().updated;
    answer.set("links", Table{{"next", linkTo(next)}});
  }
  return jsonAnswer(200, answer);
}

Table Documents::entryOf(const Document& document) const {
  // The stored fields come first, so that one named "id" or "type" can't replace those set here.
  Table entry = document.value.copy();
  entry.set("_id", document.id);
  entry.set("type", document.type);
  entry.set("id", "urn:spindara:" + document.type + ":" + document.id);
  entry.set("created", document.created);
  entry.set("updated", document.updated);
  if (document.isDeleted()) {
    entry.set("deleted", true);
    entry.set("deleted_by", "urn:spindara:account:" + document.deletedBy);
    return entry;
  }
  Table links = document.value["links"].tableOrEmpty().copy();
  links.set("self", linkTo(document.address()));
  if (document.type == "album") {
    links.set("/rels/album_assets", linkTo(document.address() + "/assets"));
    links.set("/rels/album_assets_with_videos", linkTo(document.address() + "/assets"));
  }
  if (document.type == "space")
    links.set("/rels/web_space", linkTo(url_ + "/shares/" + document.id));
  if (document.type == "asset") {
    std::string revision = links["/rels/latest_revision"].table()["href"].toText();
    entry.set("link_templates",
              Table{{"/rels/child_revision", linkTo(revision + "/children/{revision_id}")},
                    {"/rels/proxy_generate", linkTo(revision + "/proxies/{proxy_id}")}});
  }
  entry.set("links", links);
  return entry;
}

HttpResponse Documents::answerWith(const Document& document) const {
  Table entry = entryOf(document);
  entry.set("base", url_);
  return jsonAnswer(200, entry);
}

// Writing.

void Documents::write(Document& document) {
  std::string value = Json::to_string(document.value);
  if (value.size() > kLargestDocument) refuseAsInvalid();
  // page() goes on after the last time it gave, so two documents mustn't share one: if a page
  // ended between them, the second would be missed.
  document.updated = storage_.nextTime();
  if (document.created.empty()) document.created = document.updated;
  storage_.database().exec("INSERT OR REPLACE INTO documents VALUES( ?, ?, ?, ?, ?, ?, ?, ?, ? )",
                           document.catalog, document.id, document.type, document.created,
                           document.updated, document.deletedBy, document.container, document.item,
                           value);
}

void Documents::change(Document document, const Table& fields) {
  Table changed = changedBy(document.value, fields);
  // An unchanged document keeps its time; a write would send it to the clients again.
  if (LkTableUtils::deepEquals(changed, document.value, kDeepestNesting)) return;
  document.value = changed;
  write(document);
}

// Memberships lose their rows: those in a deleted album or space are found by `container`, those
// of a deleted asset by `item`. The document and its comments keep theirs, emptied.
void Documents::remove(Document document, std::string_view user) {
  static const std::string kComments =
      select("WHERE catalog = ? AND item = ? AND type = 'comment'");
  // Comments are documents of their own, so each gets a deletion with its own time. Those deleted
  // earlier aren't found again, because their `item` is empty by then.
  for (Document& comment :
       storage_.database().encodeResults(kComments, allOf, document.catalog, document.id))
    remove(std::move(comment), user);
  // With an OR, SQLite would read all documents of the catalog.
  for (const char* condition : {"container = ?", "item = ?"})
    storage_.database().exec("DELETE FROM documents WHERE type != 'comment' AND catalog = ? AND " +
                                 std::string(condition),
                             document.catalog, document.id);
  // What remains tells which document it was, when it was deleted and by whom. The new time from
  // write() brings the deletion into the updates.
  document.deletedBy = user;
  document.container = document.item = "";
  document.value = {};
  write(document);
}

HttpResponse Documents::answerDeletion(const Exchange& exchange, std::string_view type,
                                       const std::string& id) {
  // get() doesn't return deleted documents, so a second deletion is refused like that of an
  // unknown one.
  remove(get(exchange.id("catalog"), id, type), exchange.user);
  return emptyAnswer(204);
}

}  // namespace talvo::cloud
