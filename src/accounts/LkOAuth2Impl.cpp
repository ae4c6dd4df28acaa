#include "accounts/LkOAuth2Impl.h"

#include "accounts/HxIvqAppIdentity.h"
#include "net/HxURI.h"
#include "util/HxDigest.h"
#include "util/LkDate.h"
#include "util/LkIdGenerator.h"
#include "util/LkJsonDecoder.h"

namespace talvo {

namespace {

/// What the identity service computes too, to see that the request comes from this app.
std::string signatureOf(const std::string& url, const HxURI::Query& parameters,
                        const std::string& clientSecret) {
  std::vector<std::string> pairs;
  for (auto& [name, value] : parameters)
    pairs.push_back(HxURI::escape(name) + "=" + HxURI::escape(value));
  std::ranges::sort(pairs);
  std::string joined;
  for (const std::string& pair : pairs) joined += (joined.empty() ? "" : "&") + pair;
  const NyUri target(url);
  const std::string base = target.scheme.value_or("") + "://" + target.authority.value_or("") +
                           target.path;  // this one isn't escaped
  return HxDigest::hmac("POST&" + base + "&" + HxURI::escape(joined), "SHA1",
                        HxURI::escape(clientSecret) + "&")
      .hex;
}

}  // namespace

Promise<Table, Table> LkOAuth2Impl::fetchIvqTokensP(std::string_view code,
                                                    std::string_view identityUrl) {
  const auto [clientId, clientSecret] = HxIvqAppIdentity::getClientIdAndSecret();
  const std::string url = std::string(identityUrl) + "/token";
  const HxURI::Query form{{"grant_type", "authorization_code"},
                          {"code", std::string(code)},
                          {"client_id", clientId},
                          {"client_secret", clientSecret}};
  const std::string timestamp = std::to_string(static_cast<int64_t>(LkDate::timeNow()));
  const std::string nonce = LkIdGenerator::uuid();
  HxURI::Query parameters{{"oauth_consumer_key", clientId},
                          {"oauth_signature_method", "HMAC-SHA1"},
                          {"oauth_timestamp", timestamp},
                          {"oauth_nonce", nonce},
                          {"oauth_version", "1.0"}};
  parameters.insert(form.begin(), form.end());
  const std::string authorization =
      "OAuth realm=\"\", oauth_consumer_key=\"" + HxURI::escape(clientId) +
      "\", oauth_signature_method=\"HMAC-SHA1\", oauth_signature=\"" +
      signatureOf(url, parameters, clientSecret) + "\", oauth_timestamp=\"" + timestamp +
      "\", oauth_nonce=\"" + nonce + "\", oauth_version=\"1.0\"";
  return Promise<Table, Table>(
      sendSecretP(url, HxURI::buildQueryString(form),
                  {.requestMethod = "POST",
                   .requestHeaders = {{"Content-Type", "application/x-www-form-urlencoded"},
                                      {"Authorization", authorization}}})
          ->mapP(&LkJsonDecoder::decodeWebSafeJson_stripNullP));
}

HttpResult LkOAuth2Impl::sendSecretP(std::string_view url, const Value& data, HttpOptions options) {
  options.followRedirects = false;
  return HxHttpClient::putP(url, data, std::move(options));
}

}  // namespace talvo
