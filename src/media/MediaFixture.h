#pragma once

// What the tests of media files share: Ada's catalog (catalog/CatalogFixture.h), with the workers
// that decode pictures, and a host that has the renditions of photos.

#include "catalog/CatalogFixture.h"
#include "core/LkTableUtils.h"
#include "images/ImagesModules.h"
#include "images/Jpeg.h"
#include "images/PicturesFixture.h"
#include "util/HxDigest.h"
#include "util/LkData.h"
#include "util/LkFileUtils.h"

namespace talvo {

struct MediaFixture : CatalogFixture {
  MediaFixture() {
    ImagesModules::addTo(device.process().modules());
    host.serve("https://photos.example", [this](const HttpRequest& request, auto answer) {
      const std::string path = request.url.substr(std::string("https://photos.example").size());
      requests.push_back(path);
      auto found = files.find(path);
      answer(found == files.end() ? HttpResponse{.status = 404}
                                  : HttpResponse{.status = 200, .body = found->second});
    });
  }
  ZuCatalogServiceImp& library() { return *catalog; }
  static std::string jpeg(int width, int height) {
    return Jpeg::encode(pictures::flag({width, height}), 80);
  }

  /// The service has a file of the photo, under one of its links.
  void link(const std::string& photo, const std::string& relation, const std::string& path,
            const std::string& bytes) {
    files[path] = bytes;
    write(
        "asset", photo,
        {{"_serverProvidedMetadata",
          Table{{"links", Table{{relation, Table{{"href", "https://photos.example" + path}}}}}}}});
  }
  Table document(const std::string& photo) {
    return dataOf(library().docStore().docValueOnceP("asset", photo)).table();
  }
  /// A field of the photo's document, as text.
  std::string fieldOf(const std::string& photo, const auto&... keys) {
    return LkTableUtils::derefOpt(Value(document(photo)), keys...).toText();
  }

  std::map<std::string, std::string> files;  // of the host, by path
  std::vector<std::string> requests;
  sim::SimulatedProcess& host = world.startProcess("host");
};

}  // namespace talvo
