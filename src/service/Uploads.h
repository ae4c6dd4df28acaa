#pragma once

// Masters that come in parts, so that a large one survives interruptions. A part's ETag says where
// it is kept, and so stays good as long as the part.

#include "service/Binaries.h"

namespace talvo::cloud {

class Uploads {
 public:
  Uploads(Storage& storage, Binaries& binaries, const std::string& url, Routes& routes);

 private:
  HttpResponse start(const Exchange& exchange);
  HttpResponse putPart(const Exchange& exchange);
  HttpResponse finish(const Exchange& exchange);
  HttpResponse giveUp(const Exchange& exchange);
  /// The row of the exchange's upload. Refuses one that isn't there.
  Table uploadOf(const Exchange& exchange);
  std::optional<Storage::Part> partOf(const std::string& upload, double number);
  void deleteParts(const std::string& upload);

  Storage& storage_;
  Binaries& binaries_;
  const std::string& url_;
};

}  // namespace talvo::cloud
