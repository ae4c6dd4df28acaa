#pragma once

// Albums, and which photos are in them. Each membership is a document of its own, whose id the
// client has chosen.

#include "service/Documents.h"

namespace talvo::cloud {

class Albums {
 public:
  Albums(Documents& documents, Routes& routes);

 private:
  HttpResponse put(const Exchange& exchange);
  HttpResponse change(const Exchange& exchange);
  HttpResponse addAssets(const Exchange& exchange);
  /// Adds the asset of one entry. Gives what the client is told about it if it can't.
  std::optional<Table> addAsset(const Exchange& exchange, const Document& album,
                                const Table& entry);
  HttpResponse removeAssets(const Exchange& exchange);

  Documents& documents_;
};

}  // namespace talvo::cloud
