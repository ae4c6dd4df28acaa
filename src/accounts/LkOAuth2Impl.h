#pragma once

// Requests to the identity service that hold a secret of the app or the user. One is the last step
// of a sign-in: whoever has signed in at the service's pages comes back with a code, for which the
// app gets the user's tokens.

#include <string_view>

#include "net/HxHttpClient.h"

namespace talvo::LkOAuth2Impl {

/// The answer's record, with `access_token` and `refresh_token`, and what is known of the response.
/// The request is signed as in OAuth 1.0. Raises an Error when the app has no client id and secret.
Promise<Table, Table> fetchIvqTokensP(std::string_view code, std::string_view identityUrl);

/// `HxHttpClient::putP`, but a redirect is an answer like any other: address and body are meant for
/// this server alone.
HttpResult sendSecretP(std::string_view url, const Value& data, HttpOptions options);

}  // namespace talvo::LkOAuth2Impl
