#pragma once

// The client id and the secret by which the identity service knows the app. They are the same for
// all threads, and have to be set before anybody signs in. The filters with the name
// "HxIvqAppIdentity.getClientIdAndSecret" may replace them whenever they are read.

#include <string>

namespace talvo::HxIvqAppIdentity {

struct Identity {
  std::string clientId;
  std::string clientSecret;
};

/// Sets the client id and the secret. Raises an Error if one of them is empty.
void setClientIdAndSecret(std::string_view clientId, std::string_view clientSecret);
/// Returns the client id and the secret. Raises an Error if the app has none.
Identity getClientIdAndSecret();

}  // namespace talvo::HxIvqAppIdentity
