#pragma once

// Masters that are uploaded in parts, so that a large one survives interruptions. Each part is a
// file of its own until the client says that all are there. Its ETag is the name of this file.

#include "service/Binaries.h"

namespace talvo::cloud {

class Uploads {
 public:
  Uploads(Storage& storage, Binaries& binaries, const std::string& url, Routes& routes);

 private:
  HttpResponse start(const Exchange& exchange);
  HttpResponse putPart(const Exchange& exchange);
  HttpResponse finish(const Exchange& exchange);
  HttpResponse cancel(const Exchange& exchange);
  /// Returns the database row of the upload that a request is about. Raises a Refusal if there is
  /// none.
  Table uploadOf(const Exchange& exchange);
  /// Returns the file of a part; std::nullopt if the part hasn't arrived.
  std::optional<std::string> partOf(const std::string& upload, double number);
  void deleteParts(const std::string& upload);

  Storage& storage_;
  Binaries& binaries_;
  const std::string& url_;
};

}  // namespace talvo::cloud
