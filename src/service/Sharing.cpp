/*
 * Answers the requests that create, change and delete spaces and comments, all of which are kept
 * in `documents_`. The constructor binds addresses to handlers. These take ids and fields from the
 * Exchange, look documents up by catalog and id, and throw a Refusal where a rule is broken. A
 * space is tied to its photo or album by a separate membership document, which `putSpace` writes
 * through `addToSpace` after the space itself. A PUT can be repeated: if the id exists already, no
 * second document is created.
 */
#include "service/Sharing.h"

#include "core/LkTableUtils.h"

namespace talvo::cloud {

Sharing::Sharing(Accounts& accounts, Catalogs& catalogs, Documents& documents, Routes& routes)
    : accounts_(accounts), catalogs_(catalogs), documents_(documents) {
  const std::string space = "/v1.0/catalogs/{catalog}/spaces/{space}";
  routes.add(Access::member, "PUT " + space, this, &Sharing::putSpace);
  routes.add(Access::member, "POST " + space, [this](const Exchange& exchange) {
    documents_.change(documents_.get(exchange.id("catalog"), exchange.id("space"), "space"),
                      exchange.fields());
    return emptyAnswer(204);
  });
  routes.add(Access::member, "DELETE " + space, [this](const Exchange& exchange) {
    return documents_.answerDeletion(exchange, "space", exchange.id("space"));
  });

  // Both addresses lead to the same handlers. The second has no {catalog}, yet the handlers ask
  // for that id, so it has to be filled in before they run.
  for (std::string place : {"/v1.0/catalogs/{catalog}", "/v1.0/spaces/{space}"}) {
    const std::string comment = place + "/assets/{asset}/comments/{comment}";
    routes.add(Access::member, "PUT " + comment, this, &Sharing::putComment);
    routes.add(Access::member, "GET " + comment, [this](const Exchange& exchange) {
      return documents_.answerWith(
          documents_.get(exchange.id("catalog"), exchange.id("comment"), "comment"));
    });
    routes.add(Access::member, "DELETE " + comment, this, &Sharing::deleteComment);
  }
}

HttpResponse Sharing::putSpace(const Exchange& exchange) {
  const std::string& catalog = exchange.id("catalog");
  const std::string& id = exchange.id("space");
  Table fields = exchange.fields();
  // A repeated request only changes the fields and adds no memberships. It has to branch off
  // before the check below, which would otherwise refuse the space because of its own membership.
  if (documents_.find(catalog, id)) {
    documents_.change(documents_.get(catalog, id, "space"), fields);
    return emptyAnswer(201);
  }
  // The header carries the id of a photo or an album, not a version. If asset 1 is in a space
  // already, a PUT of another space with 1 in this header gets 412 before anything is written.
  std::string_view shared = exchange.request.headers["If-None-Match"];
  if (documents_.findMembership(catalog, "space_asset", shared) ||
      documents_.findMembership(catalog, "space_album", shared))
    throw Refusal(412, Refusal::shared, "Another space shares this");

  Document space{.catalog = catalog, .id = id, .type = "space"};
  space.value = changedBy({}, fields);
  documents_.write(space);
  Value resources = exchange.json()["resources"];
  if (resources.isTable())
    for (const Value& resource : resources.table().items()) addToSpace(space, resource);
  return emptyAnswer(201);
}

void Sharing::addToSpace(const Document& space, const Value& resource) {
  if (!resource.isTable()) refuseAsInvalid();
  const Value& type = resource.table()["type"];
  // The type becomes part of other names: "asset" leads to the key "space_asset_id" and the type
  // "space_asset". So no third value may get past this line.
  if (type != "asset" && type != "album") refuseAsInvalid();
  Document item = documents_.get(space.catalog, checkedId(resource.table()["_id"]), type.text());
  Document membership{.catalog = space.catalog,
                      .id = checkedId(resource.table()["space_" + item.type + "_id"]),
                      .type = "space_" + item.type};
  // The search is by id alone, so a document of another type that has this id also leads to the
  // refusal.
  if (documents_.find(space.catalog, membership.id))
    throw Refusal(403, Refusal::taken, "The membership exists");
  membership.container = space.id;
  membership.item = item.id;
  membership.value =
      Table{{"space", Table{{"_id", space.id}}}, {item.type, Table{{"_id", item.id}}}};
  documents_.write(membership);
}

HttpResponse Sharing::putComment(const Exchange& exchange) {
  const std::string& catalog = exchange.id("catalog");
  const std::string& id = exchange.id("comment");
  Value body = exchange.json()["body"];
  if (!body.isText()) refuseAsInvalid();
  // Looked up before the comment, so that an unknown asset is refused even when the comment
  // exists.
  Document asset = documents_.get(catalog, exchange.id("asset"), "asset");
  if (documents_.find(catalog, id)) {
    // The comment has arrived before. This raises a Refusal if it was deleted since.
    documents_.get(catalog, id, "comment");
    return emptyAnswer(201);
  }
  Document comment{.catalog = catalog, .id = id, .type = "comment"};
  comment.item = asset.id;
  // The catalog itself counts as the space 0.
  Value space = 0;
  // Only the address that goes through a space has this id. Without it, `container` isn't set and
  // the value names the space 0.
  if (exchange.ids.contains("space")) {
    comment.container = exchange.id("space");
    space = comment.container;
  }
  Account author = *accounts_.find(exchange.user);
  comment.value = Table{{"body", body},
                        {"asset", Table{{"_id", asset.id}}},
                        {"space", Table{{"_id", space}}},
                        {"author", Table{{"_id", author.id},
                                         {"first_name", author.firstName},
                                         {"last_name", author.lastName},
                                         {"full_name", author.fullName()}}}};
  documents_.write(comment);
  return emptyAnswer(201);
}

HttpResponse Sharing::deleteComment(const Exchange& exchange) {
  // An unknown comment is refused here, before the user is compared with its author.
  const Document comment =
      documents_.get(exchange.id("catalog"), exchange.id("comment"), "comment");
  // Only the owner of the catalog may delete other people's comments.
  if (LkTableUtils::derefOpt(comment.value, "author", "_id") != exchange.user)
    catalogs_.check(comment.catalog, exchange.user, Access::owner);
  documents_.remove(comment, exchange.user);
  return emptyAnswer(204);
}

}  // namespace talvo::cloud
