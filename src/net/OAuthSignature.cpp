#include "net/OAuthSignature.h"

#include <algorithm>
#include <vector>

#include "kernel/NyUri.h"
#include "util/HxDigest.h"

namespace talvo {

std::string oauthSignature(std::string_view url, const HxURI::Query& parameters,
                           std::string_view clientSecret) {
  std::vector<std::string> pairs;
  for (auto& [name, value] : parameters)
    pairs.push_back(HxURI::escape(name) + "=" + HxURI::escape(value));
  std::ranges::sort(pairs);
  std::string joined;
  for (const std::string& pair : pairs) joined += (joined.empty() ? "" : "&") + pair;
  const NyUri target(url);
  const std::string base = target.scheme.value_or("") + "://" + target.authority.value_or("") +
                           target.path;  // this one isn't escaped
  return HxDigest::hmac("POST&" + base + "&" + HxURI::escape(joined), "SHA1",
                        HxURI::escape(clientSecret) + "&")
      .hex;
}

}  // namespace talvo
