#pragma once

// The cloud service as a process of a simulated world, for tests of whatever talks to it. All
// devices of the world reach it. A test can spoil what it says, look at what it holds, kill it and
// start it again.
//
//   cloud::SimulatedService cloud{world};
//   cloud::User ann = cloud.signUp("ann@example.com");
//   cloud.faults().add({.path = "*/updates", .times = 2, .losesAnswer = true});
//   ... the app at work ...
//   EXPECT_EQ(cloud.contentsOf(catalog)[asset].table()["payload"].table()["title"], "Norway");
//   EXPECT_EQ(cloud.served().back().request.method, "PUT");
//
// What begins with "\xff\xd8\xff" passes for a JPEG.

#include "platform/sim/World.h"
#include "service/Service.h"
#include "service/ServiceAccess.h"

namespace talvo::cloud {

class SimulatedService {
 public:
  /// The service's folder, clients and cost of passwords are chosen here.
  explicit SimulatedService(sim::World& world, Service::Options options = {});
  ~SimulatedService();

  const std::string& url() const noexcept { return options_.url; }
  /// The app that may sign people in.
  const Client& client() const noexcept { return options_.clients[0]; }
  /// What the process of a device is given, so that the app finds the service. Whoever signs in is
  /// sent back to "talvo://spindara".
  ///
  ///   device.process().provide(std::make_shared<ServiceAccess>(cloud.access()));
  ServiceAccess access() const;

  // See Service.h. What these give belongs to the calling thread.

  User signUp(std::string_view email, std::string_view password = "secret",
              std::string_view firstName = "Ann", std::string_view lastName = "Example");
  HttpResponse answer(const HttpRequest& request);
  Table contentsOf(std::string_view catalog);
  /// Changes a link of an asset, which the app hears of: `{invalid = true}` has a file sent again.
  void changeLink(std::string_view catalog, std::string_view asset, std::string_view relation,
                  const Table& fields);
  // These two outlive a kill.
  Faults& faults() noexcept;
  std::deque<Served>& served() noexcept;

  /// Ends it in the midst of whatever it does. Until it starts again nobody answers.
  void kill();
  void start();
  sim::SimulatedProcess& process() noexcept { return *process_; }

 private:
  sim::World& world_;
  Service::Options options_;
  Faults faults_;  // these two while it doesn't run
  std::deque<Served> served_;
  sim::SimulatedProcess* process_ = nullptr;
  Ref<Service> service_;
};

}  // namespace talvo::cloud
