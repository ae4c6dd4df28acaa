/*
 * Takes the access to the cloud service from the configuration or from the host, and writes it as
 * a line that the configuration can read again.
 */
#include "service/ServiceAccess.h"

#include "core/Literals.h"
#include "core/Universe.h"
#include "kernel/NyConfiguration.h"

namespace talvo {

ServiceAccess ServiceAccess::current() {
  Table configured = NyConfiguration::section("service");
  // Only `url` decides: without it the host's access is used, even if the other settings are
  // there.
  if (!configured["url"].isText()) return Universe::current().process().platform<ServiceAccess>();
  return read(configured, "service");
}

ServiceAccess ServiceAccess::read(const Table& settings, const std::string& place) {
  auto text = [&](const std::string& field) {
    std::string value = settings[field].textOrEmpty();
    // An empty text counts as missing.
    if (value.empty())
      throw Error(place + "." + field + " is missing in config.lua, where " + place +
                  ".url is set");
    return value;
  };
  return {.url = text("url"), .clientId = text("clientId"), .clientSecret = text("clientSecret")};
}

std::string ServiceAccess::configuration() const {
  std::string line = "service = { url = ";
  Literals::appendQuoted(line, url);
  line += ", clientId = ";
  Literals::appendQuoted(line, clientId);
  line += ", clientSecret = ";
  Literals::appendQuoted(line, clientSecret);
  return line + " }";
}

}  // namespace talvo
