#include "service/Identity.h"

#include <algorithm>

#include "core/Contains.h"
#include "kernel/NyUri.h"
#include "net/HxURI.h"
#include "net/OAuthSignature.h"
#include "util/Json.h"
#include "util/LkData.h"
#include "util/LkStringUtils.h"

namespace talvo::cloud {

namespace {

HttpResponse page(std::string_view message, bool isForNewcomers) {
  std::string text = R"(<!DOCTYPE html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Sign in</title>
<style>
body { font: 1em sans-serif; max-width: 20em; margin: 3em auto }
input, button { display: block; box-sizing: border-box; width: 100%; margin: .3em 0 1em; padding: .5em }
</style>
<h1>)";
  text += isForNewcomers ? "Create an account" : "Sign in";
  text += "</h1>\n<p role=\"alert\">" + std::string(message) + "</p>\n<form method=\"post\">\n";
  if (isForNewcomers) {
    text +=
        R"(<label>First name <input name="first_name" autocomplete="given-name" required></label>
<label>Last name <input name="last_name" autocomplete="family-name"></label>
)";
  }
  text +=
      R"(<label>E-mail address <input name="username" type="email" autocomplete="username" required></label>
<label>Password <input name="password" type="password" required></label>
<button>Continue</button>
<button name="cancel" value="1" formnovalidate>Cancel</button>
</form>
</html>
)";
  return {.status = 200,
          .headers = {{"Content-Type", "text/html; charset=utf-8"}},
          .body = std::move(text)};
}

HttpResponse sendTo(const std::string& redirect, const std::string& query) {
  return emptyAnswer(302, {{"Location", redirect + "?" + query}});
}

/// Returns the parameters of a header such as: OAuth realm="", oauth_version="1.0"
std::map<std::string, std::string> parametersOf(std::string_view authorization) {
  std::map<std::string, std::string> parameters;
  constexpr std::string_view kScheme = "OAuth ";
  if (!authorization.starts_with(kScheme)) return parameters;
  for (const std::string& part : LkStringUtils::split(authorization.substr(kScheme.size()), ",")) {
    std::string text = LkStringUtils::trim(part);
    size_t equals = text.find("=\"");
    if (equals == text.npos || !text.ends_with('"') || text.size() < equals + 3) continue;
    parameters[text.substr(0, equals)] =
        NyUri::decode(text.substr(equals + 2, text.size() - equals - 3));
  }
  return parameters;
}

}  // namespace

Identity::Identity(Storage& storage, Accounts& accounts, std::vector<Client> clients,
                   const std::string& url, Routes& routes)
    : storage_(storage), accounts_(accounts), clients_(std::move(clients)), url_(url) {
  storage_.change([this] {
    for (const Client& client : clients_)
      storage_.database().exec("INSERT OR IGNORE INTO secrets VALUES( ?, ? )", client.id,
                               LkData::digest(client.secret, "SHA256"));
  });
  routes.add(Access::everybody, "GET /identity/authorize", [this](const Exchange& exchange) {
    redirectOf(exchange);
    return page("", exchange.query("idp_flow") == "create_account");
  });
  routes.add(Access::everybody, "POST /identity/authorize", this, &Identity::signIn);
  routes.add(Access::everybody, "POST /identity/login/code", this, &Identity::signInFromApp);
  routes.add(Access::everybody, "POST /identity/send/v1/password_reset", this,
             &Identity::resetPassword);
  routes.add(Access::everybody, "POST /identity/token", this, &Identity::issueTokens);
  routes.add(Access::everybody, "GET /identity/logout", this, &Identity::signOut);
  routes.add(Access::everybody, "POST /identity/exchange/access_token", this,
             &Identity::exchangeToken);
}

// Clients.

std::string Identity::redirectOf(const Exchange& exchange) const {
  std::string redirect = exchange.query("redirect_uri");
  auto client = std::ranges::find(clients_, exchange.query("client_id"), &Client::id);
  if (client == clients_.end() || !contains(client->redirects, redirect)) refuseAsInvalid();
  return redirect;
}

void Identity::checkSecret(std::string_view client, std::string_view secret) {
  if (!storage_.database().exec("SELECT 1 FROM secrets WHERE client = ? AND digest = ?", client,
                                LkData::digest(secret, "SHA256")))
    refuseAsInvalid();
}

bool Identity::isSigned(const Exchange& exchange, const NamedTexts& form) const {
  auto parameters = parametersOf(exchange.request.headers["Authorization"]);
  std::string signature = parameters["oauth_signature"];
  if (parameters["oauth_signature_method"] != "HMAC-SHA1" ||
      parameters["oauth_consumer_key"] != form.find("client_id")->second)
    return false;
  parameters.erase("oauth_signature");
  parameters.erase("realm");
  parameters.insert(form.begin(), form.end());
  return signature ==
         oauthSignature(url_ + "/token", parameters, form.find("client_secret")->second);
}

// Pages.

HttpResponse Identity::signIn(const Exchange& exchange) {
  std::string redirect = redirectOf(exchange);
  NamedTexts form = exchange.form();
  if (form.contains("cancel")) return sendTo(redirect, "error_reason=user_denied");
  bool isNew = exchange.query("idp_flow") == "create_account";
  std::optional<std::string> account;
  if (isNew) {
    try {
      account = accounts_.signUp(form["username"], form["password"], form["first_name"],
                                 form["last_name"]);
    } catch (const Refusal& refusal) {
      return page(refusal.code == Refusal::taken ? "This address has an account already."
                                                 : "An e-mail address and a password are needed.",
                  isNew);
    }
  } else {
    account = accounts_.findByPassword(form["username"], form["password"]);
    if (!account) return page("The address or the password is wrong.", isNew);
  }
  return sendTo(redirect, "code=" + accounts_.makeCode(*account, exchange.query("client_id")));
}

HttpResponse Identity::signInFromApp(const Exchange& exchange) {
  std::string redirect = redirectOf(exchange);
  std::string client = exchange.query("client_id");
  checkSecret(client, exchange.query("client_secret"));
  NamedTexts form = exchange.form();
  Table response;
  if (auto account = accounts_.findByPassword(form["username"], form["password"])) {
    Accounts::Tokens tokens = accounts_.beginSession(*account, client);
    response = Table{{"access_token", tokens.access}, {"refresh_token", tokens.refresh}};
  } else {
    response = Table{{"error", "The address or the password is wrong."}};
  }
  return sendTo(redirect, "page_login_response=" + HxURI::escape(Json::to_string(response)));
}

HttpResponse Identity::resetPassword(const Exchange& exchange) {
  // No mail leaves this machine. The response doesn't tell whether the address has an account.
  std::string redirect = redirectOf(exchange);
  Table response{{"status", "EMAIL_SENT"}};
  return sendTo(redirect,
                "page_reset_password_response=" + HxURI::escape(Json::to_string(response)) +
                    "&lastKnownUserId=" + HxURI::escape(exchange.form()["username"]));
}

// Tokens.

HttpResponse Identity::issueTokens(const Exchange& exchange) {
  NamedTexts form = exchange.form();
  const std::string client = form["client_id"];
  checkSecret(client, form["client_secret"]);
  if (form["grant_type"] == "refresh_token") {
    auto token = accounts_.refresh(form["refresh_token"], client);
    if (!token) refuseAsInvalid();
    return jsonAnswer(200, Table{{"access_token", *token}});
  }
  if (form["grant_type"] != "authorization_code" || !isSigned(exchange, form)) refuseAsInvalid();
  auto account = accounts_.redeemCode(form["code"], client);
  if (!account) refuseAsInvalid();
  Accounts::Tokens tokens = accounts_.beginSession(*account, client);
  return jsonAnswer(200, Table{{"access_token", tokens.access}, {"refresh_token", tokens.refresh}});
}

HttpResponse Identity::signOut(const Exchange& exchange) {
  checkSecret(exchange.query("client_id"), exchange.query("client_secret"));
  accounts_.endSession(exchange.query("access_token"));
  return emptyAnswer(200);
}

HttpResponse Identity::exchangeToken(const Exchange& exchange) {
  Table body = exchange.json();
  checkSecret(body["client_id"].toText(), body["client_secret"].toText());
  return jsonAnswer(200, Table{{"error", "This account belongs to no social network"}});
}

}  // namespace talvo::cloud
