#pragma once

// The last step of a sign-in: whoever has signed in at the identity service's pages comes back with
// a code, for which the app gets the user's tokens.

#include <string_view>

#include "reactive/LkPromises.h"

namespace talvo::LkOAuth2Impl {

/// The answer's record, with `access_token` and `refresh_token`, and what is known of the response.
/// The request is signed as in OAuth 1.0. Raises an Error when the app has no client id and secret.
Promise<Table, Table> fetchIvqTokensP(std::string_view code, std::string_view identityUrl);

}  // namespace talvo::LkOAuth2Impl
