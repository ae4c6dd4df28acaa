#pragma once

// The URLs of the cloud service. By default it is the service inside the program. The configuration
// can name another one (`service = { url = "https://api.example" }`). Except in distribution
// builds, the preference "zuServerOverrideUrl" replaces both as soon as it is set.

#include <string>
#include <string_view>

namespace talvo::ZuCatalogUrls {

/// The base URL of the service's API, without a "/" at the end.
std::string baseServerUrl();
/// The base URL for requests to the service's administration.
std::string baseAdminServerUrl();
std::string catalogsUrl();
std::string catalogUrl(std::string_view catalogId);

/// Returns a URL from a response of the service in full: one that begins with "/" is appended to
/// the base.
std::string checkForRelativeUrlAndAppendBase(std::string_view url, std::string_view base);
/// Fills in a URL template from the service: replaces `placeholder`, such as "{revision_id}", by
/// the id.
std::string withId(std::string_view url, std::string_view placeholder, std::string_view id);

}  // namespace talvo::ZuCatalogUrls
