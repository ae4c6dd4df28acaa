#pragma once

// The network of a simulated world. Each process can serve an address, which all processes can
// reach:
//
//   cloud.serve("https://photos.example", [](const HttpRequest& request) {
//     return HttpResponse{.status = request.url.ends_with("/albums") ? 200 : 404};
//   });
//   world.network().fate = [&](const HttpRequest& request) {
//     return request.method == "PUT" ? Network::Fate::answerLost : Network::Fate::arrives;
//   };
//
// A device whose SimulatedProcess::reachability is "unreachable" can't reach any server.

#include <map>

#include "platform/HxHttpClientImp_native.h"

namespace talvo::sim {

class SimulatedProcess;
class World;

class Network {
 public:
  explicit Network(World& world) : world_(world) {}

  /// What happens to a request. If the request or the answer is lost, the client waits until its
  /// timeout.
  enum class Fate : uint8_t { arrives, requestLost, answerLost };
  /// Called for each request. If it isn't set, all requests and answers arrive.
  std::function<Fate(const HttpRequest&)> fate;

  /// A message takes a random time between these two, in seconds.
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

/// Sends the HTTP requests of one process.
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
