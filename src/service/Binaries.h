#pragma once

// The files of photos and videos: renditions, which are small JPEGs or films to play; proxies to
// edit on; masters, which are the originals. A file belongs to a revision, and its asset has a link
// to the latest of each kind. Older ones stay as long as the asset, for devices that haven't heard
// of the newer ones.
//
// The service can't draw. What it is asked to make, it answers with the nearest file that it has.

#include "service/Catalogs.h"
#include "service/Documents.h"

namespace talvo::cloud {

class Binaries {
 public:
  Binaries(Storage& storage, Accounts& accounts, Catalogs& catalogs, Documents& documents,
           const std::string& url, Routes& routes);

  /// The asset that an address leads to. Refuses a revision that isn't there.
  Document assetOf(const Exchange& exchange);
  /// Makes a file the asset's master, at an address below the exchange's revision.
  void putMaster(const Exchange& exchange, Document asset, const std::string& address,
                 const std::string& type, const std::string& file);
  /// The media type that a request says. Refuses what can't be one.
  static std::string mediaTypeOf(const Exchange& exchange);

  /// The names of the files that an asset has links to, by the links' names.
  Table filesOf(const Document& asset);

 private:
  struct Binary {
    std::string type;
    std::string file;
  };
  std::optional<Binary> find(const Document& asset, std::string_view address);
  /// Puts a file at an address, and a link to it into the asset. False when both were there.
  bool put(Document& asset, const std::string& relation, const std::string& address,
           const Binary& binary);
  void putAndWrite(const Exchange& exchange, Document asset, const std::string& relation,
                   const Binary& binary);
  bool makeFilm(const Exchange& exchange, Document& asset);

  /// A rendition or a proxy, by the name that its kind has for it.
  HttpResponse putPicture(const Exchange& exchange, const std::string& kind, std::string_view name,
                          const std::string& type);
  HttpResponse copyMaster(const Exchange& exchange);
  HttpResponse make(const Exchange& exchange, const std::string& kind, std::string_view type);
  HttpResponse makeFilms(const Exchange& exchange);
  HttpResponse read(const Exchange& exchange);

  Storage& storage_;
  Accounts& accounts_;
  Catalogs& catalogs_;
  Documents& documents_;
  const std::string& url_;
};

}  // namespace talvo::cloud
