#include "host/ServiceCommand.h"

#include <charconv>

#include "host/CloudAccess.h"
#include "net/HttpServer.h"
#include "service/Service.h"
#include "service/ServiceAccess.h"

namespace talvo {

namespace {

/// Returns the port in the arguments, or 0 (any free port) if there is none.
uint16_t portOf(const std::vector<std::string>& arguments) {
  uint16_t port = 0;
  if (arguments.empty()) return port;
  const std::string& text = arguments[0];
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
  if (arguments.size() > 1 || error != std::errc() || end != text.data() + text.size())
    throw Error("Expected a port, as in: talvo service 8080");
  return port;
}

}  // namespace

void ServiceCommand::run(Terminal& terminal, Universe& universe,
                         const std::vector<std::string>& arguments) {
  uint16_t port = portOf(arguments);
  cloud::Client client = newClient(universe.process());
  auto service = make<cloud::Service>(cloud::Service::Options{
      .folder = serviceFolder(universe.process()), .clients = {client}, .recordedRequests = 0});
  HttpServer server(port, service->handler());
  service->setUrl(server.url());
  ServiceAccess access{.url = server.url(), .clientId = client.id, .clientSecret = client.secret};
  terminal.print(
      {"-- To use this service with another data folder, put this line in the folder's config.lua:",
       access.configuration()});
  terminal.runUntil(universe, [] { return false; });
}

}  // namespace talvo
