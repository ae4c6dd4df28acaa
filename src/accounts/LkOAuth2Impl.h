#pragma once

// Requests to the identity service that contain a secret of the app or the user. One of them is the
// last step of a sign-in: after people have signed in on the service's pages, they are redirected
// to the app with a code, which the app exchanges for the user's tokens.

#include <string_view>

#include "net/HxHttpClient.h"

namespace talvo::LkOAuth2Impl {

/// Exchanges a code for tokens. Returns a table with `access_token` and `refresh_token`, and the
/// info of the response. The request is signed as in OAuth 1.0. Raises an Error if the app has no
/// client id and secret.
Promise<Table, Table> fetchIvqTokensP(std::string_view code, std::string_view identityUrl);

/// Sends a request like `HxHttpClient::putP`, but follows no redirects: the URL and the body are
/// meant for this server alone.
HttpResult sendSecretP(std::string_view url, const Value& data, HttpOptions options);

}  // namespace talvo::LkOAuth2Impl
