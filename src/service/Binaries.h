#pragma once

// The files of photos and videos: renditions, which are small JPEGs; proxies to edit on; masters,
// which are the originals. A file belongs to a revision, and its asset has a link to the latest of
// each kind. Older ones stay as long as the asset, for devices that haven't heard of the newer
// ones.

#include <string>

#include "service/Documents.h"

namespace talvo::cloud {

class Binaries {
 public:
  Binaries(Storage& storage, Documents& documents, Routes& routes);

  /// The names of the files that an asset has links to, by the links' names.
  Table filesOf(const Document& asset);

 private:
  /// The asset that a file belongs to. Refuses a revision that isn't there.
  Document assetOf(const Exchange& exchange);
  /// Puts a file at the exchange's address, and a link to it into its asset.
  void put(const Exchange& exchange, Document asset, const std::string& relation,
           std::string_view type, const std::string& file);

  HttpResponse putRendition(const Exchange& exchange);
  HttpResponse putProxy(const Exchange& exchange);
  HttpResponse putMaster(const Exchange& exchange);
  HttpResponse read(const Exchange& exchange);

  Storage& storage_;
  Documents& documents_;
};

}  // namespace talvo::cloud
