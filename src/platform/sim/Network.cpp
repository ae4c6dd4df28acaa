/*
 * Carries HTTP requests between simulated processes as callbacks scheduled in the world's time. A
 * request travels from getOrPut to the handler that serves its origin, and the response comes
 * back, possibly in pieces, while a timer watches for silence. Only the client owns the Transfer;
 * the callbacks hold weak pointers, so dropping the returned pointer cancels the request for the
 * client. The final event goes through later(), which lets only the first one reach the handler.
 */
#include "platform/sim/Network.h"

#include "platform/sim/World.h"

namespace talvo::sim {

namespace {
constexpr size_t kPieces = 10;  // of a slow response
}

// With the default limits, a draw of 500 gives 0.02 + 0.18 * 0.5 = 0.11 seconds. `slowest` itself
// is not reached.
double Network::travelTime() {
  return fastest + (slowest - fastest) * static_cast<double>(world_.random()() % 1000) / 1000;
}

/// A request whose client is still waiting.
struct SimulatedHttp::Transfer {
  std::function<void(Event)> handler;
  Options options;
  // The silence timeout counts from here: the time of sending, then of the latest piece.
  double heardAt;
  bool isOver = false;
};

bool SimulatedHttp::isOnline() const {
  return !process_.hasEnded() && process_.reachability().status() != "unreachable";
}

std::shared_ptr<void> SimulatedHttp::getOrPut(HttpRequest request, Options options,
                                              std::function<void(Event)> handler) {
  using enum Network::Fate;
  Network& network = world_.network();
  auto transfer =
      std::make_shared<Transfer>(Transfer{std::move(handler), options, world_.now(), false});
  // Even this failure is scheduled, so the handler doesn't run before the caller has the returned
  // pointer.
  if (!isOnline()) {
    later(0, transfer, Failure{Failure::Reason::unreachable, "The network is unreachable"});
    return transfer;
  }
  // The timer must start before a request can be lost, since it is then the only thing that ends
  // the transfer.
  giveUpAfterSilence(transfer);
  Network::Fate fate = network.fate ? network.fate(request) : arrives;
  if (fate == requestLost) return transfer;
  world_.after(network.travelTime(), [this, weak = std::weak_ptr(transfer), request, fate] {
    arriveAtServer(weak, request, fate == answerLost);
  });
  return transfer;
}

void SimulatedHttp::arriveAtServer(const std::weak_ptr<Transfer>& transfer, HttpRequest request,
                                   bool isAnswerLost) {
  // The server is looked up on arrival, so one that stopped while the request travelled is not
  // found.
  Network& network = world_.network();
  auto server = network.servers_.find(originOf(request.url));
  if (server == network.servers_.end())
    return later(network.travelTime(), transfer,
                 Failure{Failure::Reason::unreachable, "Nobody answers there"});
  HttpAnswer answer = [this, transfer, isAnswerLost](HttpResponse response) {
    if (isAnswerLost) return;
    world_.after(world_.network().travelTime(), [this, transfer, response = std::move(response)] {
      arriveAtClient(transfer, response);
    });
  };
  HttpHandler handler = server->second.handler;  // a copy, since the server may stop while it runs
  Universe::Entered entered(server->second.process->main());
  handler(std::move(request), std::move(answer));
}

void SimulatedHttp::arriveAtClient(const std::weak_ptr<Transfer>& weak,
                                   const HttpResponse& response, size_t piece) {
  auto transfer = weak.lock();
  if (!transfer || transfer->isOver || !isOnline()) return;
  const size_t size = response.body.view().size();
  // With 25 bytes, piece 3 brings the total to 25 * 3 / 10 = 7, and piece 10 to exactly 25. The
  // first piece comes without a pause, so a slowness of 90 adds nine pauses of 9 seconds.
  const size_t received = response.slowness > 0 ? size * piece / kPieces : size;
  if (received > response.breaksAfter)
    return later(0, transfer, Failure{.message = "The connection broke"});
  transfer->heardAt = world_.now();
  if (transfer->options.wantDownloadProgress) transfer->handler(Progress{received, size});
  if (received == size) return later(0, transfer, response);
  world_.after(response.slowness / kPieces,
               [this, weak, response, piece] { arriveAtClient(weak, response, piece + 1); });
}

void SimulatedHttp::later(double seconds, const std::weak_ptr<Transfer>& weak, Event event) {
  world_.after(seconds, [weak, event = std::move(event)] {
    auto transfer = weak.lock();
    if (transfer && !std::exchange(transfer->isOver, true)) transfer->handler(event);
  });
}

void SimulatedHttp::giveUpAfterSilence(const std::shared_ptr<Transfer>& transfer) {
  const double heardAt = transfer->heardAt;
  double rest = heardAt + transfer->options.timeout - world_.now();
  world_.after(rest, [this, weak = std::weak_ptr(transfer), heardAt] {
    auto transfer = weak.lock();
    if (!transfer || transfer->isOver) return;
    // Something was heard meanwhile, so wait for the rest. With a timeout of 10, a request sent at
    // 0 and a piece at 4, the timer fires at 10 and again at 14.
    if (transfer->heardAt != heardAt) return giveUpAfterSilence(transfer);
    later(0, transfer, Failure{.reason = Failure::Reason::timedOut});
  });
}

}  // namespace talvo::sim
