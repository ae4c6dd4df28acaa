#pragma once

// Masters that are uploaded in parts, so that a large one survives interruptions. The ETag of a
// part says where the part is stored, so it is valid as long as the part exists.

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
  std::optional<Storage::Part> partOf(const std::string& upload, double number);
  void deleteParts(const std::string& upload);

  Storage& storage_;
  Binaries& binaries_;
  const std::string& url_;
};

}  // namespace talvo::cloud
