#pragma once

// The app as the identity service knows it: a client id and its secret, the same for all threads.
// Whoever sets up the app sets them before anybody signs in. The chain of filters
// "HxIvqAppIdentity.getClientIdAndSecret" may replace them on their way out.

#include <string>

namespace talvo::HxIvqAppIdentity {

struct Identity {
  std::string clientId;
  std::string clientSecret;
};

/// Raises an Error for an empty text.
void setClientIdAndSecret(std::string_view clientId, std::string_view clientSecret);
/// Raises an Error when the app has none.
Identity getClientIdAndSecret();

}  // namespace talvo::HxIvqAppIdentity
