/*
 * Ties one user to one catalog on a server. The constructor takes an id or a path, fills in both
 * fields and checks them, so a malformed catalog fails before it can make a request. Requests turn
 * their path into a full URL and then go through the user.
 */
#include "transfers/slots/HxZuCatalog.h"

#include <regex>

#include "core/HxArguments_uuid.h"

namespace talvo {

HxZuCatalog::HxZuCatalog(std::string serverBase, std::string_view idOrHref, Ref<ZuUser> user)
    : serverBase_(std::move(serverBase)), user_(std::move(user)) {
  constexpr size_t kId = 32;
  if (idOrHref.starts_with('/')) {
    href_ = idOrHref;
    // Takes the last 32 characters. The minimum keeps the subtraction from wrapping around for a
    // shorter text, which then goes to the checks below as a whole.
    id_ = idOrHref.substr(idOrHref.size() - std::min(idOrHref.size(), kId));
  } else {
    href_ = "/v1.0/catalogs/" + std::string(idOrHref);
    id_ = idOrHref;
  }
  static const std::regex kHref("/v[0-9.]+/catalogs/[0-9a-f]+");
  if (!std::regex_match(href_, kHref))
    throw Error("HxZuCatalog: catalog HREF malformed: " + href_);
  if (!HxArguments_uuid::isUuid(std::string_view(id_)))
    throw Error("HxZuCatalog: catalog ID malformed: " + id_);
}

std::string HxZuCatalog::urlOf(std::string_view path) const {
  // The path is appended without a separator, so "users" would run into the host name.
  if (!path.starts_with('/')) throw Error("HxZuCatalog: URL is not relative: " + std::string(path));
  return serverBase_ + std::string(path);
}

HttpDownload HxZuCatalog::getP(std::string_view path, const HttpOptions& options,
                               HxHttpClient::Queue queue) const {
  return user_->getP(urlOf(path), options, queue);
}

HttpResult HxZuCatalog::putP(std::string_view path, const Value& data,
                             const HttpOptions& options) const {
  return user_->putP(urlOf(path), data, options);
}

Table HxZuCatalog::describe() const {
  return {{"zuApiServer", serverBase_},
          {"zuCatalogId", id_},
          {"zuCatalogHref", href_},
          {"zuUserId", zuUserId()},
          {"zuUserInfo", user_->userInfoP()}};
}

}  // namespace talvo
