#pragma once

// For the tests of this folder: Ada's catalog (catalog/CatalogFixture.h), the workers that decode
// pictures and manage files, and a server with the photos' files.

#include "catalog/CatalogFixture.h"
#include "core/LkTableUtils.h"
#include "images/ImagesModules.h"
#include "images/Jpeg.h"
#include "images/PicturesFixture.h"
#include "media/HxZuPurgeAgentManager.h"
#include "media/ZuOriginalsAgent.h"
#include "runtime/cache/LkDataCache.h"
#include "transfers/FileLocks.h"
#include "transfers/WompaMessages.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"

namespace talvo {

struct MediaFixture : CatalogFixture {
  MediaFixture()
      : CatalogFixture([this] {
          fileLocks = &FileLocks::current();
          HxZuPurgeAgentManager::installMessageHandlers();
          ZuOriginalsAgentManager::installMessageHandlers();
        }) {
    ImagesModules::addTo(device.process().modules());
    host.serve("https://photos.example", [this](const HttpRequest& request, auto answer) {
      const std::string path = request.url.substr(std::string("https://photos.example").size());
      requests.push_back(path);
      auto found = files.find(path);
      if (found == files.end()) return answer(HttpResponse{.status = 404});
      const std::string& file = found->second;
      if (request.headers["Range"] != "bytes=0-0")
        return answer(HttpResponse{.status = 200, .body = file});
      answer(
          HttpResponse{.status = 206,
                       .headers = {{"Content-Range", "bytes 0-0/" + std::to_string(file.size())}},
                       .body = file.substr(0, 1)});
    });
  }
  Catalog& library() { return *catalog; }
  static std::string jpeg(int width, int height) {
    return Jpeg::encode(pictures::flag({width, height}), 80);
  }

  /// Puts a file of the photo on the server, at `path`, and adds its link to the photo's document.
  void link(const std::string& photo, const std::string& relation, const std::string& path,
            const std::string& bytes) {
    files[path] = bytes;
    write(
        "asset", photo,
        {{"_serverProvidedMetadata",
          Table{{"links", Table{{relation, Table{{"href", "https://photos.example" + path}}}}}}}});
  }
  static std::string contentsOf(const std::string& path) {
    Outcome read = LkFileUtils::readFile(path);
    return read.isData() ? read[0].toText() : "no file";
  }
  /// Returns the paths of all files below a folder, relative to the folder.
  static std::vector<std::string> filesIn(const std::string& folder) {
    std::vector<std::string> found;
    LkDirectoryEnumerator files(folder);
    while (auto file = files.nextFile()) found.push_back(file->substr(folder.size() + 1));
    return found;
  }
  Table document(const std::string& photo) {
    return dataOf(library().docStore().docValueOnceP("asset", photo)).table();
  }
  /// A field of the photo's document, as text.
  std::string fieldOf(const std::string& photo, const auto&... keys) {
    return LkTableUtils::derefOpt(Value(document(photo)), keys...).toText();
  }
  bool hasPreview(const std::string& md5) {
    // Reads the list of keys, since `getP` may still find a deleted entry in this thread's memory.
    auto keys = dataOf(library().docStore().dataCache()->enumerateKeysP()).table();
    return std::ranges::any_of(keys.items(), [&](const Value& key) { return key == md5; });
  }
  void purgeAll() {
    outcomeOf(Catalog::wompa().requestP(WompaMessages::purgeAllEligible(catalogId)));
  }

  FileLocks* fileLocks = nullptr;            // of the sync worker, once it runs
  std::map<std::string, std::string> files;  // on the server, by path
  std::vector<std::string> requests;
  sim::SimulatedProcess& host = world.startProcess("host");
};

}  // namespace talvo
