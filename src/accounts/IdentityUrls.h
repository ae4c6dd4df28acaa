#pragma once

// URLs of the identity service, where people sign in. The cloud service tells where it is: it
// answers a request without a valid token with a header that contains the URL,
// WWW-Authenticate: Bearer auth_url="https://id.example/authorize?client_id=..."

#include <optional>
#include <string>
#include <string_view>

#include "core/Table.h"

namespace talvo::IdentityUrls {

/// The URL to which people are redirected once they have signed in.
inline constexpr const char* kRedirect = "talvo://spindara";

/// Returns the sign-in URL in the header of a response. Returns std::nullopt if there is none, or
/// if it is unsafe: neither HTTPS nor on this machine.
std::optional<std::string> authUrlIn(const Table& responseInfo);
/// Returns the base URL of the identity service: the part before the last "/authorize".
std::optional<std::string> baseOf(std::string_view authUrl);

/// Returns a URL of the identity service with parameters for this app and the user's language.
std::string urlOf(std::string_view base, std::string_view path,
                  std::string_view redirect = kRedirect);
/// Returns the language and region that are set on the device, such as "en_US".
std::string locale();

// The URLs at which a sign-in begins, with an account of this service or of another one.

std::string createAccountUrl(std::string_view base, std::string_view redirect = kRedirect);
std::string facebookUrl(std::string_view base, std::string_view redirect = kRedirect);
std::string googleUrl(std::string_view base, std::string_view redirect = kRedirect);
inline constexpr const char* kOwnScope = "&scope=openid,ZorvaID";
/// The app's own page for signing in with an account of this service.
inline constexpr const char* kOwnPage =
    "resource:///ivq_workflow_zorva.html?authentication_service=zorva";

}  // namespace talvo::IdentityUrls
