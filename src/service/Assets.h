#pragma once

// Photos and videos: their fields and their revisions. Every edit is a revision of its own. Its
// changes are merged into the asset, so that edits of several devices are combined field by field.
// Binaries.h has the files.

#include <string>

#include "service/Catalogs.h"
#include "service/Documents.h"

namespace talvo::cloud {

class Assets {
 public:
  Assets(Storage& storage, Catalogs& catalogs, Documents& documents, Routes& routes);

 private:
  HttpResponse putRevision(const Exchange& exchange);
  /// Creates an asset as a copy of another one, which may be in another catalog.
  void copy(const Exchange& exchange, const Value& address);
  HttpResponse deleteThem(const Exchange& exchange, const std::vector<std::string>& ids);

  Storage& storage_;
  Catalogs& catalogs_;
  Documents& documents_;
};

}  // namespace talvo::cloud
