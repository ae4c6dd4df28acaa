#pragma once

// Addresses at the identity service, where people sign in. The cloud service tells where it is: it
// answers a request without a good token with a header that leads there,
// WWW-Authenticate: Bearer auth_url="https://id.example/authorize?client_id=..."

#include <optional>
#include <string>
#include <string_view>

#include "core/Table.h"

namespace talvo::IdentityUrls {

/// Where people are sent back to once they have signed in.
inline constexpr const char* kRedirect = "talvo://spindara";

/// The address in the header of a response. Absent without one, and where others could read the
/// passwords and tokens that are sent there.
std::optional<std::string> authUrlIn(const Table& responseInfo);
/// The service's base: what stands before the last "/authorize".
std::optional<std::string> baseOf(std::string_view authUrl);

/// An address for this app and the user's language.
std::string urlOf(std::string_view base, std::string_view path,
                  std::string_view redirect = kRedirect);
/// Such as "en_US".
std::string locale();

// Where sign-in begins, with this service's own accounts or with those of others.

std::string createAccountUrl(std::string_view base, std::string_view redirect = kRedirect);
std::string facebookUrl(std::string_view base, std::string_view redirect = kRedirect);
std::string googleUrl(std::string_view base, std::string_view redirect = kRedirect);
inline constexpr const char* kOwnScope = "&scope=openid,ZorvaID";
/// The app's own page for it.
inline constexpr const char* kOwnPage =
    "resource:///ivq_workflow_zorva.html?authentication_service=zorva";

}  // namespace talvo::IdentityUrls
