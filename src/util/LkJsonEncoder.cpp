#include "util/LkJsonEncoder.h"

#include "util/Json.h"

namespace talvo {

std::string LkJsonEncoder::encodeWebSafeJson(const Value& value) {
  return "while (1) {}\n" + Json::to_string(value);
}

std::string LkJsonEncoder::encodeZuUploadJson(const Value& value) { return Json::to_string(value); }

std::string LkJsonEncoder::prettyPrint(const Value& value) { return Json::to_string(value, "\t"); }

}  // namespace talvo
