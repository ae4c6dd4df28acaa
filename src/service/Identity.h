#pragma once

// The identity service, where people sign in to the app. Its pages ask for an e-mail address and a
// password. The app gets a code in return, which it redeems for tokens. Each app that may ask is a
// client with an id and a secret. People are redirected only to addresses that belong to the
// client.

#include <string>
#include <vector>

#include "service/Accounts.h"

namespace talvo::cloud {

struct Client {
  std::string id;
  std::string secret;
  /// The addresses to which people may be redirected, such as "talvo://spindara".
  std::vector<std::string> redirects;
};

class Identity {
 public:
  /// Secrets that the clients had at earlier starts of the service stay valid.
  Identity(Storage& storage, Accounts& accounts, std::vector<Client> clients,
           const std::string& url, Routes& routes);

 private:
  /// Returns the address to which the request asks to redirect. Raises a Refusal if the client is
  /// unknown or the address doesn't belong to it.
  std::string redirectOf(const Exchange& exchange) const;
  void checkSecret(std::string_view client, std::string_view secret);
  /// Returns whether the request is signed with the client's secret.
  bool isSigned(const Exchange& exchange, const NamedTexts& form) const;

  HttpResponse signIn(const Exchange& exchange);
  HttpResponse signInFromApp(const Exchange& exchange);
  HttpResponse resetPassword(const Exchange& exchange);
  HttpResponse issueTokens(const Exchange& exchange);
  HttpResponse signOut(const Exchange& exchange);
  HttpResponse exchangeToken(const Exchange& exchange);

  Storage& storage_;
  Accounts& accounts_;
  const std::vector<Client> clients_;
  const std::string& url_;
};

}  // namespace talvo::cloud
