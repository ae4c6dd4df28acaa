#include "net/HttpOptions.h"

#include "core/LkLogging.h"
#include "core/LkTableUtils.h"

namespace talvo {

namespace {

constexpr const char* kMask = "***";

template <class T>
std::optional<T> optionalOf(const Value& value) {
  return Parameter<std::optional<T>>::read(value);
}

}  // namespace

HttpOptions HttpOptions::of(const Table& record) {
  HttpOptions options;
  options.requestMethod = optionalOf<std::string>(record["requestMethod"]).value_or("");
  if (const Value& headers = record["requestHeaders"]; headers.isTable())
    for (const Value& header : headers.table().items()) {
      const Value name = LkTableUtils::derefOpt(header, "header");
      const Value value = LkTableUtils::derefOpt(header, "value");
      if (name.isText() && value.isText()) {
        options.requestHeaders.add(name.toText(), value.toText());
      } else {
        LkLogging::log("HxHttpClient").warn("Leaving out the request header %s, not a text", name);
      }
    }
  options.timeout = optionalOf<double>(record["timeout"]);
  options.returnHttpErrorsAsData = record["returnHttpErrorsAsData"].isTrue();
  options.returnHttpErrorsAsStatusCode = record["returnHttpErrorsAsStatusCode"].isTrue();
  options.compositeErrorData = record["compositeErrorData"].isTrue();
  if (record["dataFormat"] == "filePath") options.dataFormat = DataFormat::filePath;
  options.offset = optionalOf<uint64_t>(record["offset"]);
  options.length = optionalOf<uint64_t>(record["length"]);
  options.wantDownloadProgress = record["wantDownloadProgress"].isTrue();
  options.followRedirects = record["followRedirects"] != false;
  return options;
}

Table HttpOptions::toTable() const {
  Table headers;
  for (const auto& [name, value] : requestHeaders)
    headers.append(Table{{"header", name}, {"value", value}});
  Table record{
      {"requestHeaders", headers}, {"timeout", timeout}, {"offset", offset}, {"length", length}};
  if (!requestMethod.empty()) record.set("requestMethod", requestMethod);
  if (dataFormat == DataFormat::filePath) record.set("dataFormat", "filePath");
  if (!followRedirects) record.set("followRedirects", false);
  auto setIfTrue = [&](const char* name, bool isSet) {
    if (isSet) record.set(name, true);
  };
  setIfTrue("returnHttpErrorsAsData", returnHttpErrorsAsData);
  setIfTrue("returnHttpErrorsAsStatusCode", returnHttpErrorsAsStatusCode);
  setIfTrue("compositeErrorData", compositeErrorData);
  setIfTrue("wantDownloadProgress", wantDownloadProgress);
  return record;
}

Table HttpOptions::toLog() const {
  HttpOptions masked = *this;
  if (requestHeaders.find("Authorization")) {
    masked.requestHeaders.remove("Authorization");
    masked.requestHeaders.add("Authorization", kMask);
  }
  return masked.toTable();
}

std::string urlForLog(std::string_view url) {
  std::string masked(url);
  for (std::string_view key : {"client_secret=", "access_token="}) {
    for (size_t at = 0; (at = masked.find(key, at)) != masked.npos;) {
      at += key.size();
      masked.replace(at, std::min(masked.find_first_of("&#", at), masked.size()) - at, kMask);
    }
  }
  return masked;
}

}  // namespace talvo
