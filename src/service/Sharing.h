#pragma once

// Spaces and comments. Each space shares an album or a photo by a web link. People comment on
// photos in the catalog itself or in a space.

#include "service/Catalogs.h"

namespace talvo::cloud {

class Sharing {
 public:
  Sharing(Accounts& accounts, Catalogs& catalogs, Documents& documents, Routes& routes);

 private:
  HttpResponse putSpace(const Exchange& exchange);
  void addToSpace(const Document& space, const Value& resource);
  HttpResponse putComment(const Exchange& exchange);
  HttpResponse deleteComment(const Exchange& exchange);

  Accounts& accounts_;
  Catalogs& catalogs_;
  Documents& documents_;
};

}  // namespace talvo::cloud
