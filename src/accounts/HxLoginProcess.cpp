/*
 * Steers a sign-in in a web view by turning each URL that is about to load into a step. URLs with
 * the scheme "resource" become pages of the app, with texts and a script filled in. URLs that
 * begin with the redirect address carry the service's answer: tokens, an error, the status of a
 * password reset, or a code that is exchanged for tokens. Other URLs load undisturbed. Between the
 * calls the object remembers the page to reload and the last user name.
 */
#include "accounts/HxLoginProcess.h"

#include "accounts/HxIvqAppIdentity.h"
#include "accounts/IdentityUrls.h"
#include "accounts/LkOAuth2Impl.h"
#include "core/LkLogging.h"
#include "net/HxURI.h"
#include "runtime/HxCapabilities.h"
#include "runtime/HxZString.h"
#include "util/Json.h"
#include "util/LkJsonDecoder.h"
#include "util/LkPathUtils.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using Step = HxLoginProcess::Step;

constexpr const char* kFirstPage = "ivq_workflow";

Log& log() { return LkLogging::log("HxLoginProcess"); }

/// Returns the name in "ivq_workflow.html" or "/ivq_workflow.html". All pages of the app have such
/// names, and none is in a folder.
std::optional<std::string> pageIn(std::string_view path) {
  if (path.starts_with('/')) path.remove_prefix(1);
  if (!path.ends_with(".html")) return std::nullopt;
  path.remove_suffix(5);
  // Just "a" to "z" and underscores pass, so "ivq_../secret" fails at its first dot, and no path
  // separator gets as far as the resource lookup.
  bool isName = path.starts_with("ivq_") && std::ranges::all_of(path, [](char c) {
                  return (c >= 'a' && c <= 'z') || c == '_';
                });
  return isName ? std::optional(std::string(path)) : std::nullopt;
}

/// Returns a text as a string literal for a script. It can't end the script either.
std::string quote(std::string_view text) {
  std::string literal = Json::to_string(Value(text));
  // JSON allows U+2028 and U+2029 inside a string, but older JavaScript takes them for line ends,
  // which would break the literal.
  for (auto [old, by] : {std::pair("<", "\\u003c"), {"\u2028", "\\u2028"}, {"\u2029", "\\u2029"}})
    LkStringUtils::replaceAll(literal, old, by);
  return literal;
}

// The values are read by position: the action's name has index 3, so the tokens of a "success"
// have 4 and 5.
Step step(const Value& service, bool loads, bool isError, const HxLoginProcess::Action& action) {
  return Outcome::data(service, loads, isError, action.name, action.first, action.second);
}

HxLoginProcess::Action setStatus(std::string_view text) {
  return {"javascript", "set_status(" + quote(text) + ");"};
}

/// Returns the record in a parameter; an empty table if it can't be parsed.
Table recordIn(const std::string& escaped) {
  try {
    // The parameter still has its URL escapes, so a "%7B" must become "{" before the JSON decoder
    // sees it.
    Value decoded = LkJsonDecoder::decodeWebSafeJson_stripNull(Value(HxURI::unescape(escaped)));
    if (decoded.isTable()) return decoded.table();
  } catch (const Error&) {  // an empty record is refused like any other
  }
  return {};
}

// The order of the checks decides: two tokens win over everything else, and without them an error
// text is required. A record that has just a "jump" therefore gives "failure".
Step handleLogin(const Value& service, const std::string& response) {
  const Table record = recordIn(response);
  if (record["access_token"].isText() && record["refresh_token"].isText())
    return step(service, false, false,
                {"success", record["access_token"], record["refresh_token"]});
  if (!record["error"].isText()) {
    log().error("the answer to the sign-in can't be used");
    return step(service, true, true, {"failure"});
  }
  if (record["jump"].isText()) {
    const std::string target(record["jump"].text());
    const NyUri uri(target);
    // For any other target, such as a "file" URL, the code falls through and shows the record's
    // error text instead.
    if (uri.scheme == "https" || uri.scheme == "http" ||
        (uri.scheme == "resource" && pageIn(uri.path)))
      return step(service, true, true, {"url", target});
    log().warn("the identity service leads to an address that the app doesn't show");
  }
  return step(service, true, true, setStatus(record["error"].text()));
}

// Takes its parameters by value, because the coroutine goes on after its caller has returned, when
// references could dangle.
Step exchangeCodeP(Value service, std::string code, std::string identityUrl) {
  const Outcome outcome = co_await settled(LkOAuth2Impl::fetchIvqTokensP(code, identityUrl));
  // An empty table has neither token, so a failed fetch and an incomplete answer share the path
  // below.
  const Table tokens = outcome.isData() ? outcome[0].table() : Table();
  const Value access = tokens["access_token"], refresh = tokens["refresh_token"];
  if (access.isText() && refresh.isText())
    co_return step(service, false, false, {"success", access, refresh});
  log().error("no tokens came for the code");
  // The reason is the error's first value, or false if the fetch worked but a token was missing.
  co_return step(service, false, false, {"failure", outcome.isError() ? outcome[0] : false});
}

}  // namespace

// The redirect address is chosen once, so a later change of the capability has no effect on this
// process. The pages' URLs and the prefix check in webViewDidStartLoadP must use the same address,
// or answers wouldn't be recognized.
HxLoginProcess::HxLoginProcess(std::string identityUrl)
    : identityUrl_(std::move(identityUrl)),
      redirect_(HxCapabilities::getCapability("HxLoginProcess.ivqLoginRedirectUri")
                    ? "http://talvo:51000//spindara"
                    : IdentityUrls::kRedirect),
      workflow_(kFirstPage) {}

// The app's pages.

HxLoginProcess::Action HxLoginProcess::translatePage(std::string_view page) {
  // A bare name gets the ending that pageIn requires, while a URL counts by its path alone. The
  // name "ivq_workflow.html" would get a second ending and be refused for the dot that is left.
  const bool isName = page.starts_with("ivq_");
  auto name = pageIn(isName ? std::string(page) + ".html" : NyUri(page).path);
  auto html = name ? LkPathUtils::getTextResourceContent(*name + ".html") : std::nullopt;
  workflow_ = html ? *name : kFirstPage;
  if (!html) return {"url", identityUrl_};
  return {"html", translateHTML(*html), *name + ".html"};
}

/// Fills in texts, which pages write as ZSTR("$$$/Login/Title=Sign in").
std::string HxLoginProcess::translateHTML(std::string_view html) const {
  constexpr std::string_view kBegin = "ZSTR(\"$$$";
  std::string page;
  for (size_t begin; (begin = html.find(kBegin)) != html.npos;) {
    // The marker has 9 characters; less 3, the text begins at its "$$$", which fromZString gets
    // along with the key and the default.
    const size_t text = begin + kBegin.size() - 3;
    const size_t end = html.find('"', text);
    if (end != html.npos && html.substr(end).starts_with("\")")) {
      page += html.substr(0, begin);
      page +=
          LkStringUtils::escapeHtmlAttribute(HxZString::fromZString(html.substr(text, end - text)));
      // Skips the closing quote and the parenthesis.
      html.remove_prefix(end + 2);
    } else {  // something else, such as a part of a script
      // Copies the marker up to its "$$$" and cuts there. The rest no longer begins with this
      // marker, so the loop moves on by at least 6 characters and can't find the same one twice.
      page += html.substr(0, text);
      html.remove_prefix(text);
    }
  }
  page += html;
  return page + "\n" + scriptForPage();
}

/// Returns a script that tells the page where its links and forms lead.
std::string HxLoginProcess::scriptForPage() const {
  const std::string own = IdentityUrls::kOwnScope;
  auto url = [&](const char* path) {
    return IdentityUrls::urlOf(identityUrl_, path, redirect_) + own;
  };
  std::string script = "<script type=\"text/javascript\">\n";
  auto call = [&](const std::string& function, std::string_view value) {
    // A page needn't define every function. Without the check, the first missing one would stop
    // the script and the calls after it.
    script += "if (typeof window." + function + " === \"function\") " + function + "(" +
              quote(value) + ");\n";
  };
  call("setFacebookLoginUrl", IdentityUrls::facebookUrl(identityUrl_, redirect_));
  call("setGoogleLoginUrl", IdentityUrls::googleUrl(identityUrl_, redirect_));
  call("setZorvaLoginUrl", IdentityUrls::kOwnPage);
  call("setZorvaCreateAccountUrl", IdentityUrls::createAccountUrl(identityUrl_, redirect_));
  call("setBackButtonUrl", "resource:///ivq_workflow_zorva.html?");
  call("setZorvaResetPasswordFormSubmitUrl", url("/send/v1/password_reset"));
  if (lastKnownUserId_) call("setUserId", *lastKnownUserId_);
  call("setZorvaResetPasswordLinkUrl", "resource:///ivq_workflow_zorva_reset.html?");
  // This raises an Error if the app has no client id and secret, so they must be set before any
  // page is translated.
  call("setZorvaLoginFormSubmitUrl",
       url("/login/code") + "&client_secret=" +
           HxURI::escape(HxIvqAppIdentity::getClientIdAndSecret().clientSecret));
  return script + "</script>";
}

// Responses of the identity service.

Step HxLoginProcess::webViewDidStartLoadP(std::string_view url) {
  const NyUri uri(url);
  const HxURI::Query query = HxURI::parseQueryString(uri.query.value_or(""));
  auto parameter = [&](const char* name) {
    auto found = query.find(name);
    return found == query.end() ? std::nullopt : std::optional(found->second);
  };
  auto named = parameter("authentication_service");
  const Value service = named ? Value(*named) : Value();
  // Stored before the branches below, because the answer "EMAIL_SENT" leads straight to a page
  // whose script already needs the new name.
  if (auto user = parameter("lastKnownUserId")) lastKnownUserId_ = HxURI::unescape(*user);

  if (uri.scheme == "resource") return step(service, true, false, translatePage(url));
  // A "code" in any other address means nothing here, and the view simply goes on.
  if (!url.starts_with(redirect_)) return step(service, true, false, {"nothing"});
  // If an address has both a login response and a code, the response decides and the code isn't
  // exchanged.
  if (auto response = parameter("page_login_response")) return handleLogin(service, *response);
  if (auto response = parameter("page_reset_password_response"))
    return handleReset(service, *response);
  if (auto code = parameter("code"))
    return exchangeCodeP(service, HxURI::unescape(*code), identityUrl_);
  // A missing parameter isn't equal to the text either, so it ends in the failure below like any
  // other reason.
  if (parameter("error_reason") == "user_denied") return step(service, false, false, {"cancel"});
  log().error("the identity service has sent neither a code nor tokens");
  return step(service, false, false, {"failure"});
}

Step HxLoginProcess::handleReset(const Value& service, const std::string& response) {
  const Value status = recordIn(response)["status"];
  if (status == "EMAIL_SENT")
    return step(service, true, false, translatePage("ivq_workflow_zorva_recovery"));
  // A missing status is logged, but the sign-in doesn't end: the page stays and gets an empty
  // status text.
  if (!status.isText()) log().error("the answer to the password reset has no status");
  return step(service, true, true, setStatus(status.textOrEmpty()));
}

std::string HxLoginProcess::linkTargetScript() {
  // A link to "a.html?b=1" that would open a window becomes "newwindow:a.html%3Fb%3D1" in the same
  // view, so that a click arrives as an ordinary load with a prefix the host can recognize. The
  // last line of the script runs the function at once.
  return R"(function Spindara_ModifyLinkTargets() {
  var links = document.getElementsByTagName("a");
  for (var i = 0; i < links.length; i++) {
    if (links[i].getAttribute("target") === "_blank") {
      links[i].setAttribute("target", "_self");
      links[i].setAttribute("href", "newwindow:" + escape(links[i].getAttribute("href")));
    }
  }
}
Spindara_ModifyLinkTargets();)";
}

void HxLoginProcess::webViewDidFinishLoad(const Ref<LoginView>& view) {
  view->runJavascriptWithWebView(linkTargetScript());
}

void HxLoginProcess::webViewDidFailLoadWithError(const Ref<LoginView>& view,
                                                 const std::string& message,
                                                 const std::string& detail) {
  using HxZString::fromZString;
  view->createAndShowAlertView(
      {.title = fromZString("$$$/Login/AlertView/LoginErrorTitle=Sign in error"),
       .message = message + (detail.empty() ? "" : "\n" + detail),
       .cancelButtonTitle = fromZString("$$$/Login/AlertView/CancelButton=Cancel"),
       .otherButtonTitle = fromZString("$$$/Login/AlertView/RetryButton=Retry"),
       .dismissed = [view](bool isCanceled) {
         // The callback holds its own reference to the view, since the user may answer long after
         // this method has returned.
         isCanceled ? view->loginFailed() : view->reload();
       }});
}

}  // namespace talvo
