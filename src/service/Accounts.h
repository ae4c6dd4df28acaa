#pragma once

// Accounts, and the tokens with which people and their devices prove who they are. Of passwords,
// tokens and secrets only digests are stored.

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

/// Returns an e-mail address in lower case, without the blanks around it. Raises a Refusal for a
/// text that can't be one.
std::string checkedEmail(std::string_view text);

class Accounts {
 public:
  struct Options {
    int usersPerCatalog = 50;
    /// The number of days without use after which the app reminds people to import their photos.
    int daysUntilReminder = 14;
    /// The number of seconds after which an access token has to be refreshed.
    double tokenLifetime = 24 * 60 * 60;
    /// The `cost` for HxDigest::ofPassword.
    uint64_t passwordCost = HxDigest::kPasswordCost;
  };
  Accounts(Storage& storage, const std::string& url, const Options& options, Routes& routes);

  /// Creates an account and returns its id. Raises a Refusal if the address has an account already
  /// or isn't valid, or if the password is empty.
  std::string signUp(std::string_view email, std::string_view password, std::string_view firstName,
                     std::string_view lastName);
  /// Returns the id of the account with this address and password, if there is one.
  std::optional<std::string> findByPassword(std::string_view email, std::string_view password);
  std::optional<Account> find(std::string_view id);
  /// Returns the account with this address. `email` has to be as `checkedEmail` returns it.
  std::optional<Account> findByEmail(std::string_view email);

  /// Deletes an account. Its catalogs have to be deleted before.
  void remove(std::string_view id);

  // In these functions, `account` is the id of an account, and `client` that of an app
  // (Identity.h).

  /// Returns a code for somebody who has just given their password. Within ten minutes, the client
  /// can redeem it for tokens, once.
  std::string makeCode(std::string_view account, std::string_view client);
  /// Redeems a code, and returns the id of the account that the code was made for. Returns
  /// std::nullopt if the code isn't valid, or has been redeemed before.
  std::optional<std::string> redeemCode(std::string_view code, std::string_view client);

  struct Tokens {
    std::string access;
    std::string refresh;
  };
  /// Starts a session and returns its tokens. Each device on which somebody signs in has a session
  /// of its own.
  Tokens beginSession(std::string_view account, std::string_view client);
  /// Returns a new access token, if the refresh token is valid.
  std::optional<std::string> refresh(std::string_view refreshToken, std::string_view client);
  /// Ends the session to which an access token belongs.
  void endSession(std::string_view accessToken);
  /// Returns the id of the account that an access token belongs to; std::nullopt if the token has
  /// expired or doesn't exist.
  std::optional<std::string> findByToken(std::string_view accessToken);
  /// Returns a ticket for the path of one URL. For ten minutes, whoever has the ticket can read
  /// what is there in the user's name.
  std::string makeTicket(std::string_view account, std::string_view path);
  /// Returns the id of the account that a ticket belongs to; std::nullopt if the ticket has
  /// expired, doesn't exist, or is for another path.
  std::optional<std::string> findByTicket(std::string_view ticket, std::string_view path);

 private:
  HttpResponse profile(const Exchange& exchange);
  HttpResponse changeSettings(const Exchange& exchange);
  HttpResponse addDevice(const Exchange& exchange);
  HttpResponse deleteDevice(const Exchange& exchange);
  /// Creates a token. `goodFor` is the client or the path that the token is valid for. Without a
  /// `lifetime` (in seconds), the token never expires.
  std::string makeToken(std::string_view kind, std::string_view account, std::string_view session,
                        std::string_view goodFor, std::optional<double> lifetime);

  Storage& storage_;
  const std::string& url_;
  const Options options_;
};

}  // namespace talvo::cloud
