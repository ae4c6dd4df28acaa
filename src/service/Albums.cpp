/*
 * Answers the requests that create, change and delete albums and that put photos into them or take
 * them out. The constructor registers the routes, each of them for members of the catalog; the
 * handlers keep no state of their own and work on Documents. Adding photos gives a separate result
 * for each entry, so one that can't be added doesn't keep the others out. Removing photos fails
 * only if none of them is in the album.
 */
#include "service/Albums.h"

namespace talvo::cloud {

namespace {

constexpr size_t kMostAssets = 50;  // in one request

/// Returns a reference to a document, as memberships contain it.
Table referenceTo(const Document& document) {
  // For an album with the id X, the second field is "urn:spindara:album:X".
  return Table{{"_id", document.id},
               {"id", "urn:spindara:" + document.type + ":" + document.id},
               {"links", Table{{"self", linkTo(document.address())}}}};
}

}  // namespace

Albums::Albums(Documents& documents, Routes& routes) : documents_(documents) {
  const std::string album = "/v1.0/catalogs/{catalog}/albums/{album}";
  routes.add(Access::member, "PUT " + album, this, &Albums::put);
  routes.add(Access::member, "POST " + album, this, &Albums::change);
  routes.add(Access::member, "DELETE " + album, [this](const Exchange& exchange) {
    return documents_.answerDeletion(exchange, "album", exchange.id("album"));
  });
  routes.add(Access::member, "PUT " + album + "/assets", this, &Albums::addAssets);
  routes.add(Access::member, "DELETE " + album + "/assets", this, &Albums::removeAssets);
}

// Creates an album, or treats the request as a change if the id is in use. The lookup names no
// type, so it also finds a deleted album; change then refuses the request with 404, and a deleted
// album doesn't come back.
HttpResponse Albums::put(const Exchange& exchange) {
  // If the response to the first request was lost, the client may have changed the album since.
  if (documents_.find(exchange.id("catalog"), exchange.id("album"))) {
    // The answer of change is dropped, because the client has to get the same 201 as for the first
    // request.
    change(exchange);
    return emptyAnswer(201);
  }
  Document album{.catalog = exchange.id("catalog"), .id = exchange.id("album"), .type = "album"};
  album.value = changedBy({}, exchange.fields());
  // Set after the client's fields, so that a client can't name somebody else as the creator.
  album.value.set("created_by", "urn:spindara:account:" + exchange.user);
  documents_.write(album);
  return emptyAnswer(201);
}

HttpResponse Albums::change(const Exchange& exchange) {
  documents_.change(documents_.get(exchange.id("catalog"), exchange.id("album"), "album"),
                    exchange.fields());
  return emptyAnswer(204);
}

HttpResponse Albums::addAssets(const Exchange& exchange) {
  auto album = documents_.find(exchange.id("catalog"), exchange.id("album"), "album");
  if (!album)
    return jsonAnswer(404, Table{{"errors", Table{{"album", Table::list({"does not exist"})}}}});
  Value entries = exchange.json()["assets"];
  // A list that is too long is refused as a whole, before the first photo is added.
  if (!entries.isTable() || entries.table().length() > kMostAssets) refuseAsInvalid();
  Table added;
  Table errors;
  for (const Value& entry : entries.table().items()) {
    if (!entry.isTable()) refuseAsInvalid();
    if (auto error = addAsset(exchange, *album, entry.table())) {
      // The error names its photo, so that the client can tell which of its entries failed.
      error->set("_id", entry.table()["_id"]);
      errors.append(*error);
    } else {
      added.append(Table{{"_id", entry.table()["_id"]}});
    }
  }
  // The status is 201 even if no photo was added; the client has to look at both lists.
  return jsonAnswer(201, Table{{"assets", added}, {"errors", errors}});
}

std::optional<Table> Albums::addAsset(const Exchange& exchange, const Document& album,
                                      const Table& entry) {
  // The entry brings two ids: that of the photo, and the one that its membership in this album is
  // to have.
  std::string assetId = checkedId(entry["_id"]);
  std::string id = checkedId(entry["album_asset_id"]);
  auto errorWith = [](Refusal::Code code) { return Table{{"code", static_cast<int>(code)}}; };
  auto asset = documents_.find(album.catalog, assetId, "asset");
  if (!asset) return errorWith(Refusal::unknown);
  // This comes before the check of the id. A repeated entry, with the same photo and the same id,
  // thus gets the error that contains the existing membership, and not just the news that the id
  // is taken.
  if (auto known = documents_.findMembership(album.catalog, "album_asset", assetId, album.id)) {
    Table error = errorWith(Refusal::taken);
    error.set("album_asset", documents_.entryOf(*known));
    return error;
  }
  // No type is given here, since the id must not belong to a document of another kind either.
  if (documents_.find(album.catalog, id)) return errorWith(Refusal::idTaken);

  Document membership{.catalog = album.catalog, .id = id, .type = "album_asset"};
  membership.container = album.id;
  membership.item = assetId;
  membership.value = Table{{"album", referenceTo(album)},
                           {"asset", referenceTo(*asset)},
                           {"added_by", "urn:spindara:account:" + exchange.user}};
  documents_.write(membership);
  return std::nullopt;
}

// Takes photos out of an album and skips those that aren't in it. If photo 1 is there and photo 2
// isn't, a request for both succeeds; a second request for photo 1 alone gets 404.
HttpResponse Albums::removeAssets(const Exchange& exchange) {
  bool isAnyThere = false;
  for (const std::string& asset : exchange.assetIds()) {
    auto membership = documents_.findMembership(exchange.id("catalog"), "album_asset", asset,
                                                exchange.id("album"));
    if (!membership) continue;
    isAnyThere = true;
    documents_.remove(std::move(*membership), exchange.user);
  }
  if (!isAnyThere) refuseAsUnknown("The album has no such asset");
  return emptyAnswer(204);
}

}  // namespace talvo::cloud
