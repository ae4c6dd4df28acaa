#pragma once

// The files of photos and videos. Renditions are small JPEGs, or films to play. Proxies are smaller
// files to edit. Masters are the originals. A file belongs to a revision, and its asset has a link
// to the latest file of each kind. Older files stay as long as the asset, for devices that don't
// know the newer ones yet.
//
// The service can't create pictures. If it is asked for one, it uses the nearest file that it has.

#include "service/Catalogs.h"
#include "service/Documents.h"

namespace talvo::cloud {

class Binaries {
 public:
  Binaries(Storage& storage, Accounts& accounts, Catalogs& catalogs, Documents& documents,
           const std::string& url, Routes& routes);

  /// Returns the asset that a request is about. Raises a Refusal if the asset or the revision
  /// doesn't exist.
  Document assetOf(const Exchange& exchange);
  /// Makes a file the asset's master, at an address below the revision in the request. `file` is
  /// its name in the storage.
  void putMaster(const Exchange& exchange, Document asset, const std::string& address,
                 const std::string& type, const std::string& file);
  /// Returns the media type in the request's header "Content-Type"; empty if there is none. Raises
  /// a Refusal for a text that can't be one.
  static std::string mediaTypeOf(const Exchange& exchange);

  /// Returns the files of an asset: a table with the name of each link, such as "/rels/master", as
  /// key, and the name of the stored file as value.
  Table filesOf(const Document& asset);

 private:
  struct Binary {
    std::string type;
    std::string file;
  };
  std::optional<Binary> find(const Document& asset, std::string_view address);
  /// Makes a stored file available at an address, and adds a link to it to `asset`. The caller then
  /// has to write the asset, unless this returns false because both were there before.
  bool put(Document& asset, const std::string& relation, const std::string& address,
           const Binary& binary);
  void putAndWrite(const Exchange& exchange, Document asset, const std::string& relation,
                   const Binary& binary);
  bool linkMasterAsFilm(const Exchange& exchange, Document& asset);

  /// Stores a rendition or a proxy. The name of its link consists of `kind`, such as
  /// "/rels/rendition_type/", and `name`, such as "1024".
  HttpResponse putPicture(const Exchange& exchange, const std::string& kind, std::string_view name,
                          const std::string& mediaType);
  HttpResponse copyMaster(const Exchange& exchange);
  HttpResponse copyNearest(const Exchange& exchange, const std::string& kind,
                           std::string_view name);
  HttpResponse postRenditions(const Exchange& exchange);
  HttpResponse read(const Exchange& exchange);

  Storage& storage_;
  Accounts& accounts_;
  Catalogs& catalogs_;
  Documents& documents_;
  const std::string& url_;
};

}  // namespace talvo::cloud
