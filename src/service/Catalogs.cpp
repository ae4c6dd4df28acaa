/*
 * Answers the requests about catalogs and decides what a user may do with one. The constructor
 * ties each route to a handler and to the access it takes, and check() looks for that access in
 * the tables `catalogs`, for the owner, and `members`, for other people. Members are known by
 * e-mail address, so somebody can be invited before they have an account, and each row tells
 * whether they have accepted. An invitee can reach change() in order to accept, so it asks for the
 * owner's rights itself where it needs them.
 */
#include "service/Catalogs.h"

#include "kernel/NyUri.h"
#include "util/Json.h"
#include "util/LkStringUtils.h"

namespace talvo::cloud {

namespace {

constexpr std::string_view kInvite = "+mailto:";
constexpr std::string_view kRemove = "-mailto:";

}  // namespace

Catalogs::Catalogs(Storage& storage, Accounts& accounts, Documents& documents,
                   const std::string& url, int usersPerCatalog, Routes& routes)
    : storage_(storage),
      accounts_(accounts),
      documents_(documents),
      url_(url),
      usersPerCatalog_(usersPerCatalog) {
  const std::string catalogs = "/v1.0/catalogs";
  const std::string catalog = catalogs + "/{catalog}";
  routes.add(Access::signedIn, "GET " + catalogs, this, &Catalogs::list);
  routes.add(Access::signedIn, "PUT " + catalog, this, &Catalogs::create);
  routes.add(Access::member, "GET " + catalog, this, &Catalogs::read);
  routes.add(Access::invited, "POST " + catalog, this, &Catalogs::change);
  routes.add(Access::owner, "DELETE " + catalog, this, &Catalogs::deleteOne);
  routes.add(Access::invited, "GET " + catalog + "/users", this, &Catalogs::users);
  routes.add(Access::signedIn, "DELETE /v1.0/accounts/{account}", this, &Catalogs::deleteAccount);
}

// Access.

void Catalogs::check(std::string_view catalog, std::string_view user, Access access) {
  // `hasAccepted` has three states: absent for somebody who isn't in `members`, 0 for an invitee,
  // and 1 for a member. The join with `accounts` leads from the user's id to the e-mail address in
  // `members`.
  auto row = storage_.database().exec(
      "SELECT owner, ( SELECT hasAccepted FROM members JOIN accounts USING( email ) WHERE catalog "
      "= catalogs.id AND accounts.id = ?2 ) AS hasAccepted FROM catalogs WHERE id = ?1",
      catalog, user);
  if (!row) refuseAsUnknown("There is no such catalog");
  const Value& hasAccepted = (*row)["hasAccepted"];
  // With 0 in the row, a user passes for Access::invited but not for Access::member; with 1, for
  // both. Access::owner matches neither alternative, so only the owner passes.
  bool isAllowed = (*row)["owner"] == user || (access == Access::member && hasAccepted == 1) ||
                   (access == Access::invited && !hasAccepted.isAbsent());
  if (!isAllowed) throw Refusal(403, Refusal::noAccess, "No access to this catalog");
}

// The catalog comes from the address in the body, not from the route, so the access to it is
// checked here. Only the path counts: with or without a host,
// "/v1.0/catalogs/c/assets/a/revisions/r" leads to asset a in catalog c, and the rest is ignored.
// check() runs before the asset is looked up, so a user without access gets the same refusal
// whether the asset exists or not.
Document Catalogs::readableAsset(const Value& address, std::string_view user) {
  if (!address.isText()) refuseAsInvalid();
  // The path consists of "", "v1.0", "catalogs", the catalog's id, "assets", the asset's id, and
  // more.
  std::vector<std::string> path = LkStringUtils::split(NyUri(address.text()).rawPath, "/");
  if (path.size() < 6 || path[1] != "v1.0" || path[2] != "catalogs" || path[4] != "assets")
    refuseAsInvalid();
  check(checkedId(path[3]), user, Access::member);
  return documents_.get(path[3], checkedId(path[5]), "asset");
}

std::string Catalogs::findBySpace(std::string_view space, std::string_view user) {
  // A shared catalog counts only once the user has accepted. A space in somebody else's catalog
  // gets the same refusal as one that doesn't exist.
  auto row = storage_.database().exec(
      "SELECT catalog FROM documents WHERE id = ?1 AND type = 'space' AND deletedBy = '' AND "
      "catalog IN ( SELECT id FROM catalogs WHERE owner = ?2 UNION ALL SELECT catalog FROM members "
      "JOIN accounts USING( email ) WHERE accounts.id = ?2 AND hasAccepted )",
      space, user);
  if (!row) refuseAsUnknown("There is no such space");
  return (*row)["catalog"].toText();
}

// Catalogs.

Catalogs::Record Catalogs::get(std::string_view id) {
  auto row =
      storage_.database().exec("SELECT owner, created, value FROM catalogs WHERE id = ?", id);
  if (!row) refuseAsUnknown("There is no such catalog");
  return {.id = std::string(id),
          .owner = (*row)["owner"].toText(),
          .created = (*row)["created"].toText(),
          .value = Json::to_value((*row)["value"].text()).table()};
}

Table Catalogs::entry(const Record& catalog, std::string_view user) {
  // The count includes invitees but not the owner, who has no row in `members`. The query gives
  // one row even for a catalog without members; sum() is null then, hence the ifnull().
  auto row = storage_.database().exec(
      "SELECT count( * ) AS users, ifnull( sum( hasAccepted = 0 AND email = ( SELECT email FROM "
      "accounts WHERE id = ?2 ) ), 0 ) AS isInvited FROM members WHERE catalog = ?1",
      catalog.id, user);
  Table entry = catalog.value.copy();
  entry.set("id", "urn:spindara:catalog:" + catalog.id);
  entry.set("created", catalog.created);
  entry.set("user_count", (*row)["users"]);
  entry.set("owner",
            Table{{"_id", catalog.owner}, {"id", "urn:spindara:account:" + catalog.owner}});
  entry.set("sharing", Table{{"state", (*row)["isInvited"] == 1 ? "invited" : "accepted"}});
  entry.set("links", Table{{"self", linkTo(catalog.address())}});
  return entry;
}

HttpResponse Catalogs::list(const Exchange& exchange) {
  // With "role=user", pending invitations are listed too, so that a user can find them and accept;
  // entry() marks them as "invited".
  Table ids = exchange.query("role") == "user"
                  ? storage_.database().gatherArrayOfArray(
                        "SELECT catalog FROM members JOIN accounts USING( email ) WHERE "
                        "accounts.id = ? ORDER BY catalog",
                        exchange.user)
                  : storage_.database().gatherArrayOfArray(
                        "SELECT id FROM catalogs WHERE owner = ? ORDER BY created", exchange.user);
  std::string subtype = exchange.query("subtype");
  Table entries;
  for (const Value& row : ids.items()) {
    Record catalog = get(row.table()[1].text());
    if (subtype.empty() || catalog.value["subtype"] == subtype)
      entries.append(entry(catalog, exchange.user));
  }
  return jsonAnswer(200, Table{{"base", url_}, {"catalogs", entries}});
}

HttpResponse Catalogs::create(const Exchange& exchange) {
  Table body = exchange.json();
  if (!body["name"].isText() || body["name"].text().empty()) refuseAsInvalid();
  const std::string& id = exchange.id("catalog");
  auto known = storage_.database().exec("SELECT owner FROM catalogs WHERE id = ?", id);
  if (known && (*known)["owner"] != exchange.user)
    throw Refusal(403, Refusal::noAccess, "No access to this catalog");
  // The client picks the id, so the owner may repeat the request. It gets 201 again but changes
  // nothing: a second one with another name leaves the first name in place.
  if (!known) {
    Table value{{"name", body["name"]}, {"subtype", body["subtype"]}, {"payload", body["payload"]}};
    storage_.database().exec("INSERT INTO catalogs VALUES( ?, ?, ?, ? )", id, exchange.user,
                             storage_.nextTime(), Json::to_string(value));
  }
  return emptyAnswer(201, {{"Location", url_ + exchange.path}});
}

HttpResponse Catalogs::read(const Exchange& exchange) {
  Record catalog = get(exchange.id("catalog"));
  Table entry = this->entry(catalog, exchange.user);
  entry.set("base", url_);
  // Nothing sets `links` back into `entry`, so this relies on both sharing one table. With a
  // copy() here, the three links would be lost.
  Table links = entry["links"].table();
  for (auto [relation, place] :
       {std::pair("/rels/albums", "/albums"), std::pair("/rels/catalog_spaces", "/spaces"),
        std::pair("/rels/updates", "/updates")})
    links.set(relation, linkTo(catalog.address() + place));
  return jsonAnswer(200, entry);
}

HttpResponse Catalogs::change(const Exchange& exchange) {
  const std::string& id = exchange.id("catalog");
  Table body = exchange.json();
  // The first form that matches wins: a body with both "users" and "name" changes the users alone.
  if (body["users"].isTable()) {
    changeUsers(exchange, body["users"].table());
  } else if (body["sharing"].isTable() && body["sharing"].table()["state"] == "accepted") {
    // Touches the user's own row only. For the owner, who has none, it does nothing, and the
    // answer is still 204.
    storage_.database().exec(
        "UPDATE members SET hasAccepted = 1 WHERE catalog = ? AND email = ( SELECT email FROM "
        "accounts WHERE id = ? )",
        id, exchange.user);
  } else if (body["name"].isText() && !body["name"].text().empty()) {
    check(id, exchange.user, Access::owner);
    Table value = get(id).value.copy();
    value.set("name", body["name"]);
    storage_.database().exec("UPDATE catalogs SET value = ? WHERE id = ?", Json::to_string(value),
                             id);
  } else {
    refuseAsInvalid();
  }
  return emptyAnswer(204);
}

// The row in `catalogs` goes last. As long as it is there, check() finds the catalog, so a
// deletion that stopped halfway can be asked for again.
void Catalogs::remove(std::string_view id) {
  storage_.deleteBinaries(id);
  for (const char* sql :
       {"DELETE FROM documents WHERE catalog = ?", "DELETE FROM members WHERE catalog = ?",
        "DELETE FROM catalogs WHERE id = ?"})
    storage_.database().exec(sql, id);
}

HttpResponse Catalogs::deleteOne(const Exchange& exchange) {
  // Users keep their last own catalog: with two, the first deletion succeeds and the second gets
  // 403.
  auto row = storage_.database().exec("SELECT count( * ) AS own FROM catalogs WHERE owner = ?",
                                      exchange.user);
  if ((*row)["own"] == 1) throw Refusal(403);
  remove(exchange.id("catalog"));
  return emptyAnswer(204);
}

HttpResponse Catalogs::deleteAccount(const Exchange& exchange) {
  if (exchange.id("account") != exchange.user) throw Refusal(403);
  Table own = storage_.database().gatherArrayOfArray("SELECT id FROM catalogs WHERE owner = ?",
                                                     exchange.user);
  // This removes the last catalog too, which deleteOne() refuses. The account goes after its
  // catalogs, because users() takes for granted that the owner of a catalog has one.
  for (const Value& row : own.items()) remove(row.table()[1].text());
  accounts_.remove(exchange.user);
  return emptyAnswer(204);
}

// The users of a catalog.

HttpResponse Catalogs::users(const Exchange& exchange) {
  Record catalog = get(exchange.id("catalog"));
  Table users;
  auto add = [&](std::string_view email, const std::optional<Account>& account, const char* role) {
    Table user{{"email", email}, {"role", role}};
    if (account) {
      user.set("_id", account->id);
      user.set("id", "urn:spindara:account:" + account->id);
      user.set("first_name", account->firstName);
      user.set("last_name", account->lastName);
      user.set("full_name", account->fullName());
      user.set("links", Table{{"self", linkTo("/v1.0/accounts/" + account->id)}});
    }
    users.append(user);
  };
  auto owner = accounts_.find(catalog.owner);
  add(owner->email, owner, "owner");
  Table members = storage_.database().gatherArrayOfArray(
      "SELECT email, hasAccepted FROM members WHERE catalog = ? ORDER BY rowid", catalog.id);
  for (const Value& row : members.items()) {
    std::string_view email = row.table()[1].text();
    add(email, accounts_.findByEmail(email), row.table()[2] == 1 ? "user" : "invitee");
  }
  return jsonAnswer(200, users);
}

void Catalogs::changeUsers(const Exchange& exchange, const Table& changes) {
  const std::string& id = exchange.id("catalog");
  Record catalog = get(id);
  std::string own = accounts_.find(exchange.user)->email;
  for (const Value& change : changes.items()) {
    std::string_view text = change.isText() ? change.text() : "";
    bool isRemoval = text.starts_with(kRemove);
    if (!isRemoval && !text.starts_with(kInvite)) refuseAsInvalid();
    std::string email = checkedEmail(text.substr(kInvite.size()));
    // Everybody but the owner can only remove themselves.
    if (!isRemoval || email != own) check(id, exchange.user, Access::owner);
    // The owner must not get a row in `members`, or they would be counted among the users.
    if (exchange.user == catalog.owner && email == own) refuseAsInvalid();
    // Inviting somebody again leaves their row alone, so an accepted invitation doesn't fall back
    // to 0.
    storage_.database().exec(isRemoval ? "DELETE FROM members WHERE catalog = ? AND email = ?"
                                       : "INSERT OR IGNORE INTO members VALUES( ?, ?, 0 )",
                             id, email);
  }
  // Counted after the changes, so at a limit of 5 with 5 users, a removal and an invitation in one
  // request pass. Pending invitations count too.
  auto row =
      storage_.database().exec("SELECT count( * ) AS users FROM members WHERE catalog = ?", id);
  if ((*row)["users"].number() > usersPerCatalog_)
    throw Refusal(400, Refusal::tooManyUsers, "The catalog has as many users as it may");
}

}  // namespace talvo::cloud
