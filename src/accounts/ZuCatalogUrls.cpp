#include "accounts/ZuCatalogUrls.h"

#include "core/Universe.h"
#include "service/ServiceAccess.h"
#include "util/LkPrefs.h"
#include "util/LkStringUtils.h"

namespace talvo {

std::string ZuCatalogUrls::baseServerUrl() {
  if (!Universe::current().process().distribution()) {
    const Value chosen = LkPrefs::get("zuServerOverrideUrl");
    if (chosen.isText() && !chosen.text().empty()) return std::string(chosen.text());
  }
  return ServiceAccess::current().url;
}

std::string ZuCatalogUrls::baseAdminServerUrl() {
  std::string url = baseServerUrl();
  LkStringUtils::replaceAll(url, "api.", "admin.");
  return url;
}

std::string ZuCatalogUrls::catalogsUrl() { return baseServerUrl() + "/v1.0/catalogs"; }

std::string ZuCatalogUrls::catalogUrl(std::string_view catalogId) {
  return catalogsUrl() + "/" + std::string(catalogId);
}

std::string ZuCatalogUrls::checkForRelativeUrlAndAppendBase(std::string_view url,
                                                            std::string_view base) {
  return std::string(url.starts_with('/') ? base : "") + std::string(url);
}

std::string ZuCatalogUrls::withId(std::string_view url, std::string_view placeholder,
                                  std::string_view id) {
  std::string filled(url);
  LkStringUtils::replaceAll(filled, placeholder, id);
  return filled;
}

}  // namespace talvo
