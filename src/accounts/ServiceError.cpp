#include "accounts/ServiceError.h"

#include "core/Call.h"
#include "util/LkJsonDecoder.h"

namespace talvo {

ServiceError::ServiceError(const Value& body) {
  Value decoded;
  try {
    decoded = LkJsonDecoder::decodeWebSafeJson_stripNull_ignoreEmpty(body);
  } catch (const Error&) {  // the page of a proxy, or nothing that anybody could read
  }
  if (!decoded.isTable()) return;
  record = decoded.table();
  if (Parameter<int>::fits(record["code"])) code = Parameter<int>::read(record["code"]);
  if (record["description"].isText()) description = record["description"].text();
}

}  // namespace talvo
