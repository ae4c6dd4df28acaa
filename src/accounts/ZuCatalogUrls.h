#pragma once

// Where the cloud service is. By default it is the one inside the program; the configuration names
// another (`service = { url = "https://api.example" }`), and outside of distribution builds the
// preference "zuServerOverrideUrl" goes before both, from the moment that it is set.

#include <string>
#include <string_view>

namespace talvo::ZuCatalogUrls {

/// The service's API, without a "/" at the end.
std::string baseServerUrl();
/// The same for what only the service's administration does.
std::string baseAdminServerUrl();
std::string catalogsUrl();
std::string catalogUrl(std::string_view catalogId);

/// An address that the service gave: one that begins with "/" lies below the base.
std::string checkForRelativeUrlAndAppendBase(std::string_view url, std::string_view base);
/// Where an address of the service is now that was kept in full: the service may have moved since.
std::string urlNow(std::string_view url);
/// An address that the service gave with a place for an id, such as "{revision_id}".
std::string withId(std::string_view url, std::string_view place, std::string_view id);

}  // namespace talvo::ZuCatalogUrls
