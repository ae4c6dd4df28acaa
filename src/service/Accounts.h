#pragma once

// Who has an account, and the tokens with which people and their devices prove who they are. Of
// passwords, tokens and secrets only digests are kept.

#include <optional>
#include <string>

#include "service/Routes.h"
#include "service/Storage.h"
#include "util/HxDigest.h"

namespace talvo::cloud {

struct Account {
  std::string id;
  std::string email;
  std::string firstName;
  std::string lastName;
  std::string fullName() const;
};

/// In lower case, without the blanks around it. Refuses what can't be an e-mail address.
std::string checkedEmail(std::string_view text);

class Accounts {
 public:
  struct Options {
    int usersPerCatalog = 50;
    /// Days without the app after which it reminds people to import their photos.
    int daysUntilReminder = 14;
    /// Seconds after which an access token has to be refreshed.
    double tokenLifetime = 24 * 60 * 60;
    /// What trying a password costs.
    uint64_t passwordCost = HxDigest::kPasswordCost;
  };
  Accounts(Storage& storage, const std::string& url, const Options& options, Routes& routes);

  /// Gives the id. Refuses an address that has an account.
  std::string signUp(std::string_view email, std::string_view password, std::string_view firstName,
                     std::string_view lastName);
  /// The id of the account with that password, if there is one.
  std::optional<std::string> findByPassword(std::string_view email, std::string_view password);
  std::optional<Account> find(std::string_view id);
  std::optional<Account> findByEmail(std::string_view email);

  /// Its catalogs have gone before.
  void remove(std::string_view id);

  /// Stands for somebody who has just given their password; a client can have tokens for it, once.
  std::string makeCode(std::string_view account, std::string_view client);
  std::optional<std::string> redeemCode(std::string_view code, std::string_view client);

  struct Tokens {
    std::string access;
    std::string refresh;
  };
  /// Begins a session of a client, the app on one device.
  Tokens beginSession(std::string_view account, std::string_view client);
  /// A new access token for a refresh token that is still good.
  std::optional<std::string> refresh(std::string_view refreshToken, std::string_view client);
  /// Ends the session of an access token.
  void endSession(std::string_view accessToken);
  /// Whose access token it is, unless it has expired or never existed.
  std::optional<std::string> findByToken(std::string_view accessToken);
  /// Lets whoever has it read one address for ten minutes, in the user's name.
  std::string makeTicket(std::string_view account, std::string_view address);
  std::optional<std::string> findByTicket(std::string_view ticket, std::string_view address);

 private:
  HttpResponse profile(const Exchange& exchange);
  HttpResponse changeSettings(const Exchange& exchange);
  HttpResponse addDevice(const Exchange& exchange);
  HttpResponse deleteDevice(const Exchange& exchange);
  /// It is good for a client, or for an address.
  std::string makeToken(std::string_view kind, std::string_view account, std::string_view session,
                        std::string_view goodFor, std::optional<double> lifetime);

  Storage& storage_;
  const std::string& url_;
  const Options options_;
};

}  // namespace talvo::cloud
