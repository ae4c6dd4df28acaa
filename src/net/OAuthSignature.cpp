/*
 * Signs a POST request with HMAC-SHA1 over the method, the address without its query, and the
 * sorted parameters, using the escaped secret and "&" as the key.
 */
#include "net/OAuthSignature.h"

#include <algorithm>
#include <vector>

#include "kernel/NyUri.h"
#include "util/HxDigest.h"
#include "util/LkStringUtils.h"

namespace talvo {

std::string oauthSignature(std::string_view url, const HxURI::Query& parameters,
                           std::string_view clientSecret) {
  std::vector<std::string> pairs;
  for (auto& [name, value] : parameters)
    pairs.push_back(HxURI::escape(name) + "=" + HxURI::escape(value));
  // The map's order isn't enough: with "=" attached, "a1=x" sorts before "a=x".
  std::ranges::sort(pairs);
  const NyUri target(url);
  const std::string base = target.scheme.value_or("") + "://" + target.authority.value_or("") +
                           target.path;  // this one isn't escaped
  // The joined pairs are escaped a second time, so a space in a value arrives here as "%20" and is
  // signed as "%2520".
  return HxDigest::hmac("POST&" + base + "&" + HxURI::escape(LkStringUtils::join(pairs, "&")),
                        "SHA1", HxURI::escape(clientSecret) + "&")
      .hex;
}

}  // namespace talvo
