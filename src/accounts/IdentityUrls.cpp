#include "accounts/IdentityUrls.h"

#include "accounts/HxIvqAppIdentity.h"
#include "core/Universe.h"
#include "net/HxURI.h"
#include "platform/HttpMessages.h"
#include "platform/HxLocalizationUtils.h"

namespace talvo {

namespace {

/// Returns whether requests to this URL can't be read on the way: they are encrypted, or never
/// leave this machine.
bool isPrivate(std::string_view url) {
  const std::string origin = originOf(url);
  return origin.starts_with("https:") || (!origin.empty() && isLocalHost(NyUri(origin).host()));
}

}  // namespace

std::optional<std::string> IdentityUrls::authUrlIn(const Table& responseInfo) {
  constexpr std::string_view kBegin = "auth_url=\"";
  const Value& header = responseInfo["WWW-Authenticate"];
  std::string_view text = header.isText() ? header.text() : "";
  size_t begin = text.find(kBegin);
  if (begin == text.npos) return std::nullopt;
  text.remove_prefix(begin + kBegin.size());
  size_t end = text.find('"');
  if (end == text.npos || !isPrivate(text.substr(0, end))) return std::nullopt;
  return std::string(text.substr(0, end));
}

std::optional<std::string> IdentityUrls::baseOf(std::string_view authUrl) {
  size_t end = authUrl.rfind("/authorize");
  if (end == authUrl.npos) return std::nullopt;
  return std::string(authUrl.substr(0, end));
}

std::string IdentityUrls::locale() {
  auto& localization = Universe::current().process().platform<HxLocalizationUtils>();
  return localization.getLanguageCode() + "_" + localization.getRegionCode();
}

std::string IdentityUrls::urlOf(std::string_view base, std::string_view path,
                                std::string_view redirect) {
  return std::string(base) + std::string(path) +
         "?client_id=" + HxURI::escape(HxIvqAppIdentity::getClientIdAndSecret().clientId) +
         "&redirect_uri=" + std::string(redirect) + "&locale=" + locale();
}

std::string IdentityUrls::createAccountUrl(std::string_view base, std::string_view redirect) {
  return urlOf(base, "/authorize", redirect) + kOwnScope + "&idp_flow=create_account";
}
std::string IdentityUrls::facebookUrl(std::string_view base, std::string_view redirect) {
  return urlOf(base, "/authorize", redirect) +
         "&scope=openid,facebook&authentication_service=facebook";
}
std::string IdentityUrls::googleUrl(std::string_view base, std::string_view redirect) {
  return urlOf(base, "/authorize", redirect) + "&scope=openid,Google&authentication_service=google";
}

}  // namespace talvo
