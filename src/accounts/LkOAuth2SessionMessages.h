#pragma once

// The requests that the worker of a user's session answers. LkOAuth2Session.h describes them.

#include "net/HxHttpClient.h"
#include "runtime/workers/Ask.h"

namespace talvo::LkOAuth2SessionMessages {

using Text = std::string_view;

// The errors of requests without tokens.
inline constexpr Text kNoTokens = "No refresh/access token stored in keychain";
inline constexpr Text kLoggedOut = "Logged out";
using Result = Promise<Ref<DataBlob>, Table>;

/// `queue` is a HxHttpClient::Queue as a number. `ticket` is a text of the caller's choice; a
/// request of `progressB` with the same text follows the progress of this one. It is empty if
/// nobody follows the progress.
inline constexpr Ask<Result(Text url, HttpOptions options, int queue, Text ticket)> getP{"getP",
                                                                                         kSecret};
inline constexpr Ask<Result(Text url, Value data, HttpOptions options)> putP{"putP", kSecret};
inline constexpr Ask<Behavior<double, double>(Text ticket)> progressB{"progressB"};
inline constexpr Ask<Behavior<bool>()> hasValidLoginB{"hasValidLoginB"};
inline constexpr Ask<Behavior<Table>()> userInfoB{"userInfoB"};
inline constexpr Ask<std::string()> getAccessTokenP{"getAccessTokenP", kSecret};
inline constexpr Ask<Promise<std::string, std::string, Value, Value>()> exchangeAccessTokenP{
    "exchangeAccessTokenP", kSecret};
inline constexpr Ask<void(Text refreshToken, Text accessToken)> storeTokensP{"storeTokensP",
                                                                             kSecret};
inline constexpr Ask<std::string()> logoutP{"logoutP"};
inline constexpr Ask<void()> simulateForcedLogoutP{"simulateForcedLogoutP"};

}  // namespace talvo::LkOAuth2SessionMessages
