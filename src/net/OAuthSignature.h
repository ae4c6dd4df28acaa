#pragma once

// What proves that a request for tokens comes from this app: both the app and the service compute
// it, in the manner of OAuth 1.0.

#include "net/HxURI.h"

namespace talvo {

/// Of a POST request. `parameters` are those of the body and of its header "Authorization".
std::string oauthSignature(std::string_view url, const HxURI::Query& parameters,
                           std::string_view clientSecret);

}  // namespace talvo
