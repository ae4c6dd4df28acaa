#pragma once

// The signature that proves that a request for tokens comes from this app. App and service both
// compute it, in a way similar to OAuth 1.0.

#include "net/HxURI.h"

namespace talvo {

/// Returns the signature of a POST request in hexadecimal digits. `parameters` are those of the
/// body and of the header "Authorization", unescaped and without `realm` and `oauth_signature`.
std::string oauthSignature(std::string_view url, const HxURI::Query& parameters,
                           std::string_view clientSecret);

}  // namespace talvo
