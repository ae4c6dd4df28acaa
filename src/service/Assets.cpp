/*
 * Receives the revisions of photos and videos, and deletes assets together with their files. The
 * first revision creates an asset, either from a subtype and a payload or as a copy of another
 * asset; a later one merges its payload into what is there. The table of revisions remembers which
 * ones have arrived, so that a repeated one is confirmed but not applied again. Documents stores
 * the asset itself, whose links lead to its revisions and files.
 */
#include "service/Assets.h"

namespace talvo::cloud {

namespace {

Table linkToRevision(const std::string& asset, const std::string& revision) {
  return linkTo(asset + "/revisions/" + revision);
}

Table latestRevision(const std::string& asset, const Exchange& exchange) {
  Table link = linkToRevision(asset, exchange.id("revision"));
  link.set("created_by", "/v1.0/accounts/" + exchange.user);
  return link;
}

}  // namespace

Assets::Assets(Storage& storage, Catalogs& catalogs, Documents& documents, Routes& routes)
    : storage_(storage), catalogs_(catalogs), documents_(documents) {
  const std::string assets = "/v1.0/catalogs/{catalog}/assets";
  const std::string asset = assets + "/{asset}";
  // A revision may name its parent, but putRevision doesn't use it: changes are merged in the
  // order in which they arrive.
  for (const char* place : {"/revisions/{revision}", "/revisions/{parent}/children/{revision}"})
    routes.add(Access::member, "PUT " + asset + place, this, &Assets::putRevision);
  routes.add(Access::member, "DELETE " + asset, [this](const Exchange& exchange) {
    return deleteThem(exchange, {exchange.id("asset")});
  });
  routes.add(Access::member, "DELETE " + assets, [this](const Exchange& exchange) {
    return deleteThem(exchange, exchange.assetIds());
  });
}

HttpResponse Assets::putRevision(const Exchange& exchange) {
  Table body = exchange.json();
  const std::string& catalog = exchange.id("catalog");
  const std::string& id = exchange.id("asset");
  const std::string& revision = exchange.id("revision");
  // Only a request that creates an asset has one of these two fields.
  bool isFirst = !body["subtype"].isAbsent() || !body["asset_href"].isAbsent();
  // The lookup names no type, so that it also finds deleted documents and those of other kinds,
  // whose ids can't be used for a new asset.
  auto known = documents_.find(catalog, id);
  if (isFirst && known && !known->isDeleted()) throw Refusal(403, Refusal::taken, "It exists");
  // A known document has to be an asset that isn't deleted. An unknown one is fine only if this
  // request creates it.
  if (known ? known->isDeleted() || known->type != "asset" : !isFirst)
    refuseAsUnknown("There is no such asset");

  // A repeated request must not undo an edit that was made in between.
  bool isNew = storage_.database()
                   .exec("INSERT OR IGNORE INTO revisions VALUES( ?, ?, ? ) RETURNING id", catalog,
                         id, revision)
                   .has_value();
  // RETURNING yields a row only if one was inserted, so a revision that is known already ends
  // here, with the same answer as the first time.
  if (!isNew) return emptyAnswer(201);
  if (!body["asset_href"].isAbsent()) {
    copy(exchange, body["asset_href"]);
    return emptyAnswer(201);
  }

  Document asset = known ? *known : Document{.catalog = catalog, .id = id, .type = "asset"};
  // The links are changed below and not put back for a known asset. This relies on links being the
  // very table that the asset holds.
  Table links = known ? asset.value["links"].table() : Table();
  if (!known) {
    if (!body["subtype"].isText() || !isName(body["subtype"].text())) refuseAsInvalid();
    asset.value = Table{{"subtype", body["subtype"]}, {"payload", Table()}, {"links", links}};
    links.set("/rels/first_revision", linkToRevision(asset.address(), revision));
  }
  // The first revision is linked once, when the asset is created, but this link moves on with each
  // revision.
  links.set("/rels/latest_revision", latestRevision(asset.address(), exchange));
  if (body["payload"].isTable())
    asset.value.set("payload", changedBy(asset.value["payload"].table(), body["payload"].table()));
  documents_.write(asset);
  return emptyAnswer(201);
}

void Assets::copy(const Exchange& exchange, const Value& address) {
  // Passing the user lets the catalogs decide whether they may read the source, which can be in a
  // catalog other than the one in the request.
  Document source = catalogs_.readableAsset(address, exchange.user);
  Document asset{.catalog = exchange.id("catalog"), .id = exchange.id("asset"), .type = "asset"};
  // The payload is copied because copied_from_href is added to it below, which must not show up in
  // the source.
  Table payload = source.value["payload"].table().copy();
  Table links;
  asset.value = Table{{"subtype", source.value["subtype"]}, {"payload", payload}, {"links", links}};
  links.set("/rels/first_revision", linkToRevision(asset.address(), exchange.id("revision")));
  links.set("/rels/latest_revision", latestRevision(asset.address(), exchange));
  for (auto [relation, link] : source.value["links"].table()) {
    std::string href = link.table()["href"].toText();
    if (relation == "/rels/latest_revision") payload.set("copied_from_href", href);
    // The copy has its own history: it starts with the new revision, and an earlier master of the
    // source isn't taken over.
    if (relation.text().ends_with("_revision") || relation == "/rels/first_master") continue;
    // Each file gets the same address below the new revision as it has below its own.
    std::string place = href.substr(source.address().size() + 1);
    // The id of the revision is exchanged and the rest is kept: "revisions/R1/renditions/B"
    // becomes "revisions/R2/renditions/B", and "revisions/R1/master" becomes
    // "revisions/R2/master".
    std::string newPlace =
        "revisions/" + exchange.id("revision") + place.substr(place.find('/', place.find('/') + 1));
    // Only the row is duplicated. Both assets then name the same stored file, and no bytes are
    // copied.
    storage_.database().exec(
        "INSERT INTO binaries SELECT ?, ?, ?, type, file FROM binaries WHERE catalog = ? AND asset "
        "= ? AND place = ?",
        asset.catalog, asset.id, newPlace, source.catalog, source.id, place);
    // The link is copied as well, since a new href in the source's own table would lead its
    // readers to the copy.
    Table copied = link.table().copy();
    copied.set("href", asset.address() + "/" + newPlace);
    links.set(relation, copied);
  }
  documents_.write(asset);
}

HttpResponse Assets::deleteThem(const Exchange& exchange, const std::vector<std::string>& ids) {
  bool isAnyThere = false;
  for (const std::string& id : ids) {
    auto asset = documents_.find(exchange.id("catalog"), id, "asset");
    if (!asset) continue;
    isAnyThere = true;
    // The ids are needed here, so this has to happen before the asset is moved away. Ids without
    // an asset are skipped, and the request fails only if none has one.
    storage_.deleteBinaries(asset->catalog, asset->id);
    documents_.remove(std::move(*asset), exchange.user);
  }
  if (!isAnyThere) refuseAsUnknown("There is no such asset");
  return emptyAnswer(204);
}

}  // namespace talvo::cloud
