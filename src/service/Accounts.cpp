#include "service/Accounts.h"

#include "util/Json.h"
#include "util/LkData.h"
#include "util/LkDate.h"
#include "util/LkIdGenerator.h"
#include "util/LkStringUtils.h"

namespace talvo::cloud {

namespace {

constexpr size_t kLongestEmail = 254;
constexpr double kTicketLifetime = 600;
constexpr double kCodeLifetime = 600;
/// How many seconds expired tokens are kept: an expired access token still tells which session to
/// end.
constexpr double kExpiredTokenRetention = 30 * 24 * 60 * 60;

std::string digestOf(std::string_view token) { return LkData::digest(token, "SHA256"); }

Account accountOf(const Table& row) {
  return {.id = row["id"].toText(),
          .email = row["email"].toText(),
          .firstName = row["firstName"].toText(),
          .lastName = row["lastName"].toText()};
}

}  // namespace

std::string Account::fullName() const { return LkStringUtils::trim(firstName + " " + lastName); }

std::string checkedEmail(std::string_view text) {
  std::string email = LkStringUtils::lower(LkStringUtils::trim(text));
  size_t at = email.find('@');
  bool isAddress = at != email.npos && at > 0 && at + 1 < email.size() &&
                   email.find('@', at + 1) == email.npos && email.size() <= kLongestEmail;
  for (char c : email)
    if (static_cast<unsigned char>(c) <= ' ' || c == ',' || c == ';' || c == '<' || c == '>')
      isAddress = false;
  if (!isAddress) refuseAsInvalid();
  return email;
}

Accounts::Accounts(Storage& storage, const std::string& url, const Options& options, Routes& routes)
    : storage_(storage), url_(url), options_(options) {
  const std::string account = "/v1.0/accounts/{account}";
  routes.add(Access::signedIn, "GET " + account, this, &Accounts::profile);
  routes.add(Access::signedIn, "POST " + account + "/settings", this, &Accounts::changeSettings);
  routes.add(Access::signedIn, "POST " + account + "/devices", this, &Accounts::addDevice);
  routes.add(Access::signedIn, "DELETE " + account + "/devices/{device}", this,
             &Accounts::deleteDevice);
}

// Accounts.

std::string Accounts::signUp(std::string_view email, std::string_view password,
                             std::string_view firstName, std::string_view lastName) {
  std::string address = checkedEmail(email);
  if (password.empty()) refuseAsInvalid();
  if (findByEmail(address)) throw Refusal(403, Refusal::taken, "This address has an account");
  std::string id = LkIdGenerator::uuidInLowercaseHex();
  std::string salt = LkIdGenerator::uuidInLowercaseHex();
  storage_.database().exec("INSERT INTO accounts VALUES( ?, ?, ?, ?, ?, ?, ?, ? )", id, address,
                           firstName, lastName, salt,
                           HxDigest::ofPassword(password, salt, options_.passwordCost).hex, "{}",
                           storage_.nextTime());
  return id;
}

std::optional<std::string> Accounts::findByPassword(std::string_view email,
                                                    std::string_view password) {
  auto row =
      storage_.database().exec("SELECT id, salt, passwordDigest FROM accounts WHERE email = ?",
                               LkStringUtils::lower(LkStringUtils::trim(email)));
  // An unknown address takes as long as a wrong password.
  std::string salt = row ? (*row)["salt"].toText() : "";
  std::string digest = HxDigest::ofPassword(password, salt, options_.passwordCost).hex;
  if (!row || digest != (*row)["passwordDigest"].text()) return std::nullopt;
  return (*row)["id"].toText();
}

std::optional<Account> Accounts::find(std::string_view id) {
  auto row = storage_.database().exec(
      "SELECT id, email, firstName, lastName FROM accounts WHERE id = ?", id);
  return row ? std::optional(accountOf(*row)) : std::nullopt;
}

std::optional<Account> Accounts::findByEmail(std::string_view email) {
  auto row = storage_.database().exec(
      "SELECT id, email, firstName, lastName FROM accounts WHERE email = ?", email);
  return row ? std::optional(accountOf(*row)) : std::nullopt;
}

void Accounts::remove(std::string_view id) {
  storage_.database().exec(
      "DELETE FROM members WHERE email = ( SELECT email FROM accounts WHERE id = ? )", id);
  for (const char* sql :
       {"DELETE FROM devices WHERE account = ?", "DELETE FROM tokens WHERE account = ?",
        "DELETE FROM accounts WHERE id = ?"})
    storage_.database().exec(sql, id);
}

// Sessions.

std::string Accounts::makeToken(std::string_view kind, std::string_view account,
                                std::string_view session, std::string_view goodFor,
                                std::optional<double> lifetime) {
  storage_.database().exec("DELETE FROM tokens WHERE expires <= ?",
                           LkDate::timeNow() - kExpiredTokenRetention);
  std::string token = LkIdGenerator::uuidInLowercaseHex();
  std::optional<double> expires;
  if (lifetime) expires = LkDate::timeNow() + *lifetime;
  storage_.database().exec("INSERT INTO tokens VALUES( ?, ?, ?, ?, ?, ? )", digestOf(token), kind,
                           account, session, goodFor, expires);
  return token;
}

std::string Accounts::makeCode(std::string_view account, std::string_view client) {
  return makeToken("code", account, "", client, kCodeLifetime);
}

std::optional<std::string> Accounts::redeemCode(std::string_view code, std::string_view client) {
  auto row = storage_.database().exec(
      "DELETE FROM tokens WHERE digest = ? AND kind = 'code' AND goodFor = ? AND expires > ? "
      "RETURNING account",
      digestOf(code), client, LkDate::timeNow());
  return row ? std::optional((*row)["account"].toText()) : std::nullopt;
}

Accounts::Tokens Accounts::beginSession(std::string_view account, std::string_view client) {
  std::string session = LkIdGenerator::uuidInLowercaseHex();
  return {.access = makeToken("access", account, session, client, options_.tokenLifetime),
          .refresh = makeToken("refresh", account, session, client, std::nullopt)};
}

std::optional<std::string> Accounts::refresh(std::string_view refreshToken,
                                             std::string_view client) {
  auto row = storage_.database().exec(
      "SELECT account, session FROM tokens WHERE digest = ? AND kind = 'refresh' AND goodFor = ?",
      digestOf(refreshToken), client);
  if (!row) return std::nullopt;
  return makeToken("access", (*row)["account"].text(), (*row)["session"].text(), client,
                   options_.tokenLifetime);
}

void Accounts::endSession(std::string_view accessToken) {
  storage_.database().exec(
      "DELETE FROM tokens WHERE session = "
      "( SELECT session FROM tokens WHERE digest = ? AND kind = 'access' )",
      digestOf(accessToken));
}

std::optional<std::string> Accounts::findByToken(std::string_view accessToken) {
  auto row = storage_.database().exec(
      "SELECT account FROM tokens WHERE digest = ? AND kind = 'access' AND expires > ?",
      digestOf(accessToken), LkDate::timeNow());
  return row ? std::optional((*row)["account"].toText()) : std::nullopt;
}

std::string Accounts::makeTicket(std::string_view account, std::string_view path) {
  return makeToken("ticket", account, "", path, kTicketLifetime);
}

std::optional<std::string> Accounts::findByTicket(std::string_view ticket, std::string_view path) {
  auto row = storage_.database().exec(
      "SELECT account FROM tokens WHERE digest = ? AND kind = 'ticket' AND goodFor = ? AND "
      "expires > ?",
      digestOf(ticket), path, LkDate::timeNow());
  return row ? std::optional((*row)["account"].toText()) : std::nullopt;
}

// Requests.

HttpResponse Accounts::profile(const Exchange& exchange) {
  const std::string& asked = exchange.id("account");
  bool isOwn = asked == exchange.user || asked == std::string(32, '0');
  auto account = find(isOwn ? exchange.user : asked);
  if (!account) refuseAsUnknown("There is no such account");
  Table profile{{"id", "urn:spindara:account:" + account->id},
                {"first_name", account->firstName},
                {"last_name", account->lastName},
                {"full_name", account->fullName()},
                {"email", account->email}};
  if (isOwn) {
    auto row = storage_.database().exec(
        "SELECT settings, EXISTS( SELECT 1 FROM catalogs WHERE owner = accounts.id ) AS isActive "
        "FROM accounts WHERE id = ?",
        account->id);
    profile.set("status", (*row)["isActive"] == 1 ? "active" : "created");
    profile.set("settings", Json::to_value((*row)["settings"].text()));
    profile.set("limits", Table{{"catalog_users", options_.usersPerCatalog}});
    profile.set("config", Table{{"notify_local_without_app_launch", options_.daysUntilReminder}});
  }
  return jsonAnswer(200, profile);
}

HttpResponse Accounts::changeSettings(const Exchange& exchange) {
  if (exchange.id("account") != exchange.user) throw Refusal(403);
  Value changes = exchange.json()["talvo"];
  if (!changes.isTable()) refuseAsInvalid();
  auto row = storage_.database().exec("SELECT settings FROM accounts WHERE id = ?", exchange.user);
  Table settings =
      changedBy(Json::to_value((*row)["settings"].text()).table(), Table{{"talvo", changes}});
  storage_.database().exec("UPDATE accounts SET settings = ? WHERE id = ?",
                           Json::to_string(settings), exchange.user);
  return emptyAnswer(204);
}

HttpResponse Accounts::addDevice(const Exchange& exchange) {
  if (exchange.id("account") != exchange.user) throw Refusal(403);
  Table device = exchange.json();
  for (const char* field : {"push_env", "app_id", "device_token"})
    if (!device[field].isText()) refuseAsInvalid();
  std::string id = LkIdGenerator::uuidInLowercaseHex();
  storage_.database().exec("INSERT INTO devices VALUES( ?, ?, ? )", id, exchange.user,
                           Json::to_string(device));
  return emptyAnswer(201, {{"Location", url_ + exchange.path + "/" + id}});
}

HttpResponse Accounts::deleteDevice(const Exchange& exchange) {
  if (exchange.id("account") != exchange.user) throw Refusal(403);
  auto gone =
      storage_.database().exec("DELETE FROM devices WHERE id = ? AND account = ? RETURNING id",
                               exchange.id("device"), exchange.user);
  if (!gone) refuseAsUnknown("There is no such device");
  return emptyAnswer(204);
}

}  // namespace talvo::cloud
