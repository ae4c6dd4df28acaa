#pragma once

// Catalogs, their owners, and the other people who may use them. The owner invites people by their
// e-mail addresses. Whoever accepts can read and write like the owner.

#include <string>

#include "service/Accounts.h"
#include "service/Documents.h"

namespace talvo::cloud {

class Catalogs {
 public:
  Catalogs(Storage& storage, Accounts& accounts, Documents& documents, const std::string& url,
           int usersPerCatalog, Routes& routes);

  /// Raises a Refusal if the catalog doesn't exist, or if the user doesn't have this access to it.
  void check(std::string_view catalog, std::string_view user, Access access);
  /// Returns the asset that an address in a request leads to. Raises a Refusal if the user may not
  /// read it.
  Document readableAsset(const Value& address, std::string_view user);
  /// Returns the id of the catalog that contains a space. Raises a Refusal if there is none among
  /// the catalogs that the user can read.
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
  /// Returns a catalog as clients get it.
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
