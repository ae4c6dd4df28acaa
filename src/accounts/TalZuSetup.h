#pragma once

// Sets the client id and secret by which the identity service knows the app. There are different
// ones for each cloud service that the app may talk to, and all are in the configuration. Those of
// the normal service are beside its URL (service/ServiceAccess.h), those of others beside theirs:
//
//   service = {
//     test = { url = "https://api.test.example", clientId = "...", clientSecret = "..." },
//     staging = { url = ..., clientId = ..., clientSecret = ... },
//   }

namespace talvo::TalZuSetup {

/// Has to be called before a sign-in begins. If the preference "zuServerOverrideUrl" is exactly one
/// of these URLs, it chooses the client id and secret.
void setupCredentials();

}  // namespace talvo::TalZuSetup
