#include "accounts/LkOAuth2Impl.h"

#include "accounts/HxIvqAppIdentity.h"
#include "net/OAuthSignature.h"
#include "util/LkDate.h"
#include "util/LkIdGenerator.h"
#include "util/LkJsonDecoder.h"

namespace talvo {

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
      oauthSignature(url, parameters, clientSecret) + "\", oauth_timestamp=\"" + timestamp +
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
