#include "accounts/ServiceAnswer.h"

#include <charconv>

#include "core/LkTableUtils.h"

namespace talvo {

ServiceAnswer::ServiceAnswer(Outcome outcome) : Outcome(std::move(outcome)) {
  if (const Value code = header("status_code"); code.isText())
    std::from_chars(code.text().data(), code.text().data() + code.text().size(), httpStatus);
}

ServiceAnswer::ServiceAnswer(const std::tuple<Ref<DataBlob>, Table>& data)
    : ServiceAnswer(Outcome::data(std::get<0>(data), std::get<1>(data))) {}

Value ServiceAnswer::header(std::string_view name) const {
  return LkTableUtils::derefOpt(info(), name);
}

bool ServiceAnswer::isSurelyNotStored() const {
  // Error 1002 means that the document exists already. If the network has sent one request twice,
  // this is the response to the second, and the first has stored the document.
  if (httpStatus == 403 && serviceError().code == 1002) return false;
  return (httpStatus >= 400 && httpStatus < 500) || httpStatus == 503 ||
         LkTableUtils::derefOpt((*this)[2], "errorCodeString") == "hx_err_unreachable";
}

bool ServiceAnswer::isRefusal() const {
  const bool mayTryAgain = httpStatus == 401 || httpStatus == 408 || httpStatus == 429;
  return httpStatus >= 400 && httpStatus < 500 && !mayTryAgain;
}

bool ServiceAnswer::isLastingRefusal() const {
  // Files that aren't what their type says are refused with 415, without a code of the service.
  return httpStatus == 415 || (isRefusal() && httpStatus != 403 && isFromService());
}

}  // namespace talvo
