#pragma once

// A catalog on the cloud service, as one user reaches it. Requests go to paths below the service's
// URL.
//
//   HxZuCatalog catalog(ZuCatalogUrls::baseServerUrl(), catalogId, user);
//   catalog.getP(catalog.catalogHref() + "/users");

#include "accounts/ZuUser.h"

namespace talvo {

class HxZuCatalog {
 public:
  /// `idOrHref` is the catalog's id or its path on the service. Raises an Error for any other text.
  HxZuCatalog(std::string serverBase, std::string_view idOrHref, Ref<ZuUser> user);

  const std::string& catalogId() const noexcept { return id_; }
  /// The catalog's URL path: "/v1.0/catalogs/" and the id.
  const std::string& catalogHref() const noexcept { return href_; }
  const std::string& zuUserId() const noexcept { return user_->id(); }

  // Requests like those of ZuUser. Both raise an Error for a path that doesn't begin with "/".

  HttpDownload getP(std::string_view path, const HttpOptions& options = {},
                    HxHttpClient::Queue queue = HxHttpClient::Queue::oldestFirst) const;
  HttpResult putP(std::string_view path, const Value& data, const HttpOptions& options = {}) const;

  /// Returns what diagnostic logs show of the catalog.
  Table describe() const;

 private:
  std::string urlOf(std::string_view path) const;

  std::string serverBase_;
  std::string id_;
  std::string href_;
  Ref<ZuUser> user_;
};

}  // namespace talvo
