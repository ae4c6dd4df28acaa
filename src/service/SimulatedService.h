#pragma once

// The cloud service as a process of a simulated world, for tests of whatever talks to it. All
// devices of the world can reach it. A test can add faults, look at the service's contents, kill it
// and start it again.
//
//   cloud::SimulatedService cloud{world};
//   cloud::User ann = cloud.signUp("ann@example.com");
//   cloud.faults().add({.path = "*/updates", .times = 2, .losesAnswer = true});
//   ... the app at work ...
//   EXPECT_EQ(cloud.contentsOf(catalog)[asset].table()["payload"].table()["title"], "Norway");
//   EXPECT_EQ(cloud.served().back().request.method, "PUT");
//
// A file that begins with "\xff\xd8\xff" counts as a JPEG.

#include "platform/sim/World.h"
#include "service/Service.h"
#include "service/ServiceAccess.h"

namespace talvo::cloud {

class SimulatedService {
 public:
  /// Starts the service. This class sets its folder, its clients and the cost of passwords.
  explicit SimulatedService(sim::World& world, Service::Options options = {});
  ~SimulatedService();

  const std::string& url() const noexcept { return options_.url; }
  /// The app that may ask people to sign in.
  const Client& client() const noexcept { return options_.clients[0]; }
  /// Returns what a device's process needs, so that the app finds the service. Whoever signs in is
  /// redirected to "talvo://spindara".
  ///
  ///   device.process().provide(std::make_shared<ServiceAccess>(cloud.access()));
  ServiceAccess access() const;

  // Service.h describes these functions. Their results belong to the calling thread.

  User signUp(std::string_view email, std::string_view password = "secret",
              std::string_view firstName = "Ann", std::string_view lastName = "Example");
  HttpResponse answer(const HttpRequest& request);
  Table contentsOf(std::string_view catalog);
  /// Changes fields in a link of an asset, such as "/rels/master". Devices receive the change in
  /// their next sync. `{invalid = true}` makes a device send the file again.
  void changeLink(std::string_view catalog, std::string_view asset, std::string_view relation,
                  const Table& fields);
  // Faults and recorded requests survive a kill.
  Faults& faults() noexcept;
  std::deque<Served>& served() noexcept;

  /// Kills the service in the middle of whatever it does. No request is answered until `start` is
  /// called.
  void kill();
  void start();
  sim::SimulatedProcess& process() noexcept { return *process_; }

 private:
  sim::World& world_;
  Service::Options options_;
  Faults faults_;  // this and the next are for the time when the service doesn't run
  std::deque<Served> served_;
  sim::SimulatedProcess* process_ = nullptr;
  Ref<Service> service_;
};

}  // namespace talvo::cloud
