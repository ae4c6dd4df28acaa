#pragma once

// The network of a simulated world. Any process may serve an address, and all reach it:
//
//   cloud.serve("https://photos.example", [](const HttpRequest& request) {
//     return HttpResponse{.status = request.url.ends_with("/albums") ? 200 : 404};
//   });
//   world.network().fate = [&](const HttpRequest& request) {
//     return request.method == "PUT" ? Network::Fate::answerLost : Network::Fate::arrives;
//   };
//
// A device that is "unreachable" (SimulatedProcess::reachability) reaches nobody.

#include <map>

#include "platform/HxHttpClientImp_native.h"

namespace talvo::sim {

class SimulatedProcess;
class World;

class Network {
 public:
  explicit Network(World& world) : world_(world) {}

  /// Of what is lost the client hears nothing, until it gives up.
  enum class Fate : uint8_t { arrives, requestLost, answerLost };
  /// Decides on each request. Without it all arrive.
  std::function<Fate(const HttpRequest&)> fate;

  /// How long a message travels: a seeded time between these seconds, anew each way.
  double fastest = 0.02;
  double slowest = 0.2;

 private:
  friend class SimulatedHttp;
  friend class SimulatedProcess;
  struct Server {
    SimulatedProcess* process;
    HttpHandler handler;
  };
  double travelTime();

  World& world_;
  std::map<std::string, Server> servers_;  // by origin
};

/// How one process of the world sends its requests.
class SimulatedHttp final : public HxHttpClientImp_native {
 public:
  SimulatedHttp(World& world, SimulatedProcess& process) : world_(world), process_(process) {}
  std::shared_ptr<void> getOrPut(HttpRequest request, Options options,
                                 std::function<void(Event)> handler) override;

 private:
  struct Transfer;
  void arriveAtServer(const std::weak_ptr<Transfer>& transfer, HttpRequest request,
                      bool isAnswerLost);
  void arriveAtClient(const std::weak_ptr<Transfer>& transfer, const HttpResponse& response,
                      size_t piece = 1);
  void later(double seconds, const std::weak_ptr<Transfer>& transfer, Event event);
  void giveUpAfterSilence(const std::shared_ptr<Transfer>& transfer);
  bool isOnline() const;

  World& world_;
  SimulatedProcess& process_;
};

}  // namespace talvo::sim
