#pragma once

// Albums, and the photos in them. Each membership of a photo in an album is a document of its own,
// whose id the client has chosen.

#include "service/Documents.h"

namespace talvo::cloud {

class Albums {
 public:
  Albums(Documents& documents, Routes& routes);

 private:
  HttpResponse put(const Exchange& exchange);
  HttpResponse change(const Exchange& exchange);
  HttpResponse addAssets(const Exchange& exchange);
  /// Adds the asset of one entry to an album. If that fails, returns the error for the client.
  std::optional<Table> addAsset(const Exchange& exchange, const Document& album,
                                const Table& entry);
  HttpResponse removeAssets(const Exchange& exchange);

  Documents& documents_;
};

}  // namespace talvo::cloud
