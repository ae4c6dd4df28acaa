/*
 * Runs a real Service inside a process of the simulated world and passes the calls of a test on to
 * it. Code that touches the service first enters the universe of the process's main thread, and
 * tables cross that border as PlainValues. `start` and `kill` hand the faults and the recorded
 * requests back and forth between the service and this object, so they outlast a single Service.
 */
#include "service/SimulatedService.h"

namespace talvo::cloud {

SimulatedService::SimulatedService(sim::World& world, Service::Options options)
    : world_(world), options_(std::move(options)) {
  options_.accounts.passwordCost = 2;
  options_.clients = {{.id = "talvo",
                       .secret = "6ba7b810-9dad-11d1-80b4-00c04fd430c8",
                       .redirects = {"talvo://spindara"}}};
  start();
}

SimulatedService::~SimulatedService() {
  if (process_->hasEnded()) return;
  {
    // The service is closed and released inside its own universe, and the process must still be
    // running for that. After a `kill` there is nothing left to do, hence the check above.
    Universe::Entered entered(process_->main());
    service_->close();
    service_ = nullptr;
  }
  process_->end();
}

ServiceAccess SimulatedService::access() const {
  const Client& client = options_.clients[0];
  return {.url = options_.url, .clientId = client.id, .clientSecret = client.secret};
}

void SimulatedService::start() {
  process_ = &world_.startProcess("cloud");
  options_.folder = process_->disk().root() + "/service";
  Universe::Entered entered(process_->main());
  service_ = make<Service>(options_);
  service_->faults() = std::move(faults_);
  service_->served() = std::move(served_);
  std::string admin = options_.url;
  // The service also answers at a second address, with "admin." in place of "api.". If the URL has
  // no "api.", both addresses are the same.
  if (size_t api = admin.find("api."); api != admin.npos) admin.replace(api, 4, "admin.");
  HttpHandler handler = service_->handler();
  for (const std::string& address : {options_.url, admin}) process_->serve(address, handler);
}

void SimulatedService::kill() {
  // Both must be rescued before the service is released below. Unlike the destructor, this doesn't
  // call `close`.
  faults_ = std::move(service_->faults());
  served_ = std::move(service_->served());
  {
    Universe::Entered entered(process_->main());
    service_ = nullptr;
  }
  process_->kill();
}

User SimulatedService::signUp(std::string_view email, std::string_view password,
                              std::string_view firstName, std::string_view lastName) {
  Universe::Entered entered(process_->main());
  return service_->signUp(email, password, firstName, lastName);
}

HttpResponse SimulatedService::answer(const HttpRequest& request) {
  Universe::Entered entered(process_->main());
  return service_->answer(request);
}

Table SimulatedService::contentsOf(std::string_view catalog) {
  // Declared outside the block, so that the contents outlast the stay in the other universe and
  // become a table of the caller's.
  PlainValues contents;
  {
    Universe::Entered entered(process_->main());
    contents = PlainValues(Value(service_->contentsOf(catalog)));
  }
  return contents.values()[0].table();
}

void SimulatedService::changeLink(std::string_view catalog, std::string_view asset,
                                  std::string_view relation, const Table& fields) {
  PlainValues plain{Value(fields)};
  Universe::Entered entered(process_->main());
  service_->changeLink(catalog, asset, relation, plain.values()[0].table());
}

// The reference leads to the service or to the copy kept here, depending on which exists. Ask for
// it again after `kill` or `start`.
Faults& SimulatedService::faults() noexcept { return service_ ? service_->faults() : faults_; }
std::deque<Served>& SimulatedService::served() noexcept {
  return service_ ? service_->served() : served_;
}

}  // namespace talvo::cloud
