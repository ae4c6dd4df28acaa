#pragma once

// Photos and videos: what is known of each, and its revisions. Every edit is a revision of its own;
// what it changes is merged into the asset, so that edits of several devices go together field by
// field. Their files are in Binaries.h.

#include <string>

#include "service/Catalogs.h"
#include "service/Documents.h"

namespace talvo::cloud {

class Assets {
 public:
  Assets(Storage& storage, Catalogs& catalogs, Documents& documents, Routes& routes);

 private:
  HttpResponse putRevision(const Exchange& exchange);
  /// A new asset from one of another catalog.
  void copy(const Exchange& exchange, const Value& address);
  HttpResponse deleteThem(const Exchange& exchange, const std::vector<std::string>& ids);

  Storage& storage_;
  Catalogs& catalogs_;
  Documents& documents_;
};

}  // namespace talvo::cloud
