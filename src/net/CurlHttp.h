#pragma once

// HTTP over libcurl, on a thread of its own.

#include "platform/HxHttpClientImp_native.h"

namespace talvo {

class Files;

class CurlHttp final : public HxHttpClientImp_native {
 public:
  /// Keeps large responses in nameless files in `folder`, so that a film needn't fit into memory.
  /// Nobody may delete this folder meanwhile, so it shouldn't be among the caches.
  CurlHttp(std::shared_ptr<Files> files, std::string folder);
  ~CurlHttp() override;

  std::shared_ptr<void> getOrPut(HttpRequest request, Options options,
                                 std::function<void(Event)> handler) override;

 private:
  class Transfer;
  class Loop;
  const std::unique_ptr<Loop> loop_;
};

}  // namespace talvo
