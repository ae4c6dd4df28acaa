#pragma once

// The service inside the program. The app sends it HTTP requests as it would to any other service,
// but no request to a name under ".localhost" ever leaves the machine. The service runs on a thread
// of its own. This starts with the first request, and ends after all workers, so that their last
// requests are answered.

#include <memory>

#include "platform/HxHttpClientImp_native.h"
#include "service/Service.h"

namespace talvo::cloud {

class LocalService final : public HxHttpClientImp_native {
 public:
  /// `others` sends all requests to other addresses.
  LocalService(Process& process, Service::Options options,
               std::shared_ptr<HxHttpClientImp_native> others);
  std::shared_ptr<void> getOrPut(HttpRequest request, Options options,
                                 std::function<void(Event)> handler) override;

 private:
  struct Relay;
  const std::shared_ptr<HxHttpClientImp_native> others_;
  const std::shared_ptr<Relay> relay_;  // shared with the service's thread
};

}  // namespace talvo::cloud
