#pragma once

// Catalogs, whose they are, and who else may use them. The owner invites people by their e-mail
// addresses; who accepts reads and writes like the owner.

#include <string>

#include "service/Accounts.h"
#include "service/Documents.h"

namespace talvo::cloud {

class Catalogs {
 public:
  Catalogs(Storage& storage, Accounts& accounts, Documents& documents, const std::string& url,
           int usersPerCatalog, Routes& routes);

  /// Refuses a user who may not do this in the catalog, and a catalog that isn't there.
  void check(std::string_view catalog, std::string_view user, Access access);
  /// The asset to which an address in a request leads. Refuses one that the user may not read.
  Document readable(const Value& address, std::string_view user);
  /// The user's catalog in which a space is. Refuses a space that isn't in any.
  std::string findBySpace(std::string_view space, std::string_view user);

 private:
  struct Record {
    std::string id;
    std::string owner;
    std::string created;
    Table value;
    std::string address() const { return "/v1.0/catalogs/" + id; }
  };
  Record get(std::string_view id);
  /// As clients get it.
  Table entry(const Record& catalog, std::string_view user);
  void remove(std::string_view id);

  HttpResponse list(const Exchange& exchange);
  HttpResponse create(const Exchange& exchange);
  HttpResponse read(const Exchange& exchange);
  HttpResponse change(const Exchange& exchange);
  HttpResponse deleteOne(const Exchange& exchange);
  HttpResponse users(const Exchange& exchange);
  HttpResponse deleteAccount(const Exchange& exchange);
  void changeUsers(const Exchange& exchange, const Table& changes);

  Storage& storage_;
  Accounts& accounts_;
  Documents& documents_;
  const std::string& url_;
  int usersPerCatalog_;
};

}  // namespace talvo::cloud
