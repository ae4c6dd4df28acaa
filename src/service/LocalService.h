#pragma once

// The service inside the program: the app reaches it at its address like any other, but no request
// to a name under ".localhost" ever leaves the machine. It runs on a thread of its own, which
// starts with the first request, and ends after all workers: what they still ask is answered.

#include <memory>

#include "platform/HxHttpClientImp_native.h"
#include "service/Service.h"

namespace talvo::cloud {

class LocalService final : public HxHttpClientImp_native {
 public:
  /// `others` sends all other requests.
  LocalService(Process& process, Service::Options options,
               std::shared_ptr<HxHttpClientImp_native> others);
  std::shared_ptr<void> getOrPut(HttpRequest request, Options options,
                                 std::function<void(Event)> handler) override;

 private:
  struct Door;
  const std::shared_ptr<HxHttpClientImp_native> others_;
  const std::shared_ptr<Door> door_;  // which the thread has too
};

}  // namespace talvo::cloud
