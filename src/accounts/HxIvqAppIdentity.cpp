/*
 * Keeps the app's client id and secret as two capabilities, and passes both through a filter call
 * each time they are read.
 */
#include "accounts/HxIvqAppIdentity.h"

#include "runtime/HxCapabilities.h"

namespace talvo {

namespace {

constexpr const char* kClientId = "HxIvqAppIdentity.clientId";
constexpr const char* kSecret = "HxIvqAppIdentity.secret";

}  // namespace

void HxIvqAppIdentity::setClientIdAndSecret(std::string_view clientId,
                                            std::string_view clientSecret) {
  HxCapabilities::setCapability(kClientId, clientId);
  HxCapabilities::setCapability(kSecret, clientSecret);
}

HxIvqAppIdentity::Identity HxIvqAppIdentity::getClientIdAndSecret() {
  Values pair = HxCapabilities::callFilters(
      "HxIvqAppIdentity.getClientIdAndSecret",
      {HxCapabilities::getCapability(kClientId), HxCapabilities::getCapability(kSecret)});
  // Checked after the filters, so they can supply a pair that was never set, and a result that
  // isn't text raises the Error too.
  if (!pair[0].isText() || !pair[1].isText())
    throw Error("HxIvqAppIdentity: the app has no client id and secret");
  return {std::string(pair[0].text()), std::string(pair[1].text())};
}

}  // namespace talvo
