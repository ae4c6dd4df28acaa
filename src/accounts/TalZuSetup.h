#pragma once

// Gives the app its identity at the identity service. It has one for each cloud service that it may
// talk to, and these are settings: that of the service it uses normally stands beside the service's
// address (service/ServiceAccess.h), those of others beside theirs:
//
//   service = {
//     test = { url = "https://api.test.example", clientId = "...", clientSecret = "..." },
//     staging = { url = ..., clientId = ..., clientSecret = ... },
//   }

namespace talvo::TalZuSetup {

/// Called by whatever signs people in, when it begins. The preference "zuServerOverrideUrl" chooses
/// the identity, if it is exactly one of these addresses.
void setupCredentials();

}  // namespace talvo::TalZuSetup
