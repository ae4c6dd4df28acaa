#pragma once

// Spaces, each of which shares an album or a photo by a web link, and comments on photos: in the
// catalog itself or in a space.

#include "service/Accounts.h"
#include "service/Documents.h"

namespace talvo::cloud {

class Sharing {
 public:
  Sharing(Accounts& accounts, Documents& documents, Routes& routes);

 private:
  HttpResponse putSpace(const Exchange& exchange);
  void addToSpace(const Document& space, const Value& resource);
  HttpResponse putComment(const Exchange& exchange);

  Accounts& accounts_;
  Documents& documents_;
};

}  // namespace talvo::cloud
