/*
 * The tests follow a photo's proxy from the link in its service metadata to a file in the caches
 * folder. Simulated hosts answer the requests, so a test can count them and tell from a file's
 * content which request it came from. The cases cover a link that changes, two photos with the
 * same capture date, ids without a document, and a proxy that the service first has to make.
 */
#include "catalog/ZuCatProxies.h"

#include "catalog/CatalogFixture.h"
#include "catalog/ZuCatCatalog.h"
#include "util/LkFileUtils.h"

namespace talvo {
namespace {

using ZuCatProxies::Where;

struct ZuCatProxiesTest : CatalogFixture {
  Catalog& library() { return *catalog; }
  Value pathOf(const std::string& photo, Where where = Where::anywhere) {
    return dataOf(ZuCatProxies::proxyDataPathP(library(), photo, where).pathP);
  }
  /// Adds a proxy of the photo to the service.
  void link(const std::string& photo, const std::string& href) {
    write("asset", photo,
          {{"_serverProvidedMetadata",
            Table{{"links", Table{{"/rels/proxy_type/2048", Table{{"href", href}}}}}}}});
  }
};

TEST_F(ZuCatProxiesTest, AreDownloadedOnceAndWhenTheyChange) {
  // The capture date and the file name come from another member.
  const std::string photo =
      addPhoto("../../../../tmp/x", {{"importSource", Table{{"fileName", "../../IMG_0191.JPG"}}}});
  EXPECT_EQ(outcomeOf(ZuCatProxies::proxyDataPathP(library(), photo, Where::anywhere).pathP),
            "error, Proxy can not be found");
  int requests = 0;
  sim::SimulatedProcess& host = world.startProcess("host");
  host.serve("https://photos.example", [&](const HttpRequest& request, auto answer) {
    requests++;
    // The link leads to a host other than the service, which mustn't receive the user's
    // credentials.
    for (const auto& [name, value] : request.headers) EXPECT_NE(name, "Authorization");
    answer(HttpResponse{.status = 200, .body = std::string("proxy") + std::to_string(requests)});
  });
  link(photo, "https://photos.example/1");
  // A look-up on the device doesn't download, even though the link is known by now. The count of 1
  // below confirms it.
  EXPECT_EQ(pathOf(photo, Where::onDevice), Value());

  const std::string path = pathOf(photo).toText();
  // A capture date that is no date gives zeros for year, month and day. Of "../../IMG_0191.JPG"
  // only IMG_0191 remains, so neither text leads out of the caches folder.
  EXPECT_EQ(path,
            library().originalsFolderCaches() + "/0000/0000-00/0000-00-00/IMG_0191_proxy.dng");
  EXPECT_EQ(LkFileUtils::readFile(path)[0].toText(), "proxy1");
  EXPECT_EQ(pathOf(photo, Where::onDevice), path);
  EXPECT_EQ(requests, 1);

  auto isAvailable = [&] {
    return dataOf(ZuCatProxies::proxyAvailableP(library(), photo, Where::anywhere));
  };
  EXPECT_EQ(isAvailable(), true);
  link(photo, "https://photos.example/2");
  // The file from the first link is still on disk, but it no longer counts once the document names
  // another link.
  EXPECT_EQ(isAvailable(), false);
  EXPECT_TRUE(LkFileUtils::remove(path).isData());
  EXPECT_EQ(LkFileUtils::readFile(pathOf(photo).toText())[0].toText(), "proxy2");
  EXPECT_EQ(isAvailable(), true);
}

TEST_F(ZuCatProxiesTest, NoPhotoGetsThatOfAnother) {
  sim::SimulatedProcess& host = world.startProcess("host");
  host.serve("https://photos.example", [](const HttpRequest& request, auto answer) {
    answer(HttpResponse{.status = 200, .body = request.url});
  });
  std::vector<std::string> photos;
  // Both photos have the same capture date. The first file is gone before the second is fetched,
  // which leaves its name free for reuse.
  for (const char* url : {"https://photos.example/1", "https://photos.example/second"}) {
    const std::string photo = photos.emplace_back(addPhoto("2012-05-02T08:07:06"));
    link(photo, url);
    EXPECT_EQ(LkFileUtils::readFile(pathOf(photo).toText())[0].toText(), url);
    // The system cleans the caches.
    if (photos.size() == 1) EXPECT_TRUE(LkFileUtils::remove(pathOf(photo).toText()).isData());
  }
  // A file that is now in the first one's former place belongs to the second photo. The look-up
  // anywhere then has to fetch the first proxy to a different path.
  EXPECT_EQ(pathOf(photos[0], Where::onDevice), Value());
  EXPECT_NE(pathOf(photos[0]), pathOf(photos[1]));
}

TEST_F(ZuCatProxiesTest, AreNowhereForPhotosThatDontExist) {
  // Neither id has a document. The result is absent, not an error as for a photo without a link.
  for (const std::string& id : {std::string(), std::string(32, 'b')})
    EXPECT_EQ(pathOf(id), Value());
}

TEST_F(ZuCatProxiesTest, AreMadeByTheServiceOnRequest) {
  const std::string photo = addPhoto("2012-05-02T08:07:06");
  auto requested = [&] {
    return outcomeOf(ZuCatProxies::requestZuGenerateProxyP(library(), photo));
  };
  EXPECT_EQ(requested(), "error, No URL template available. Can't ask Zu to generate proxy.");
  write("asset", photo,
        {{"_serverProvidedMetadata",
          Table{{"link_templates",
                 Table{{"/rels/proxy_generate", Table{{"href", "/proxies/{proxy_id}"}}}}}}}});
  cloud.faults().add({.path = "*/proxies/*", .times = 1, .answer = HttpResponse{.status = 200}});
  EXPECT_TRUE(requested().starts_with("error, ")) << "no new proxy";
  cloud.faults().add(
      {.method = "POST", .path = "*/proxies/*", .times = 1, .answer = HttpResponse{.status = 201}});
  cloud.faults().add(
      {.method = "GET",
       .path = "*/proxies/*",
       .times = 1,
       .answer = HttpResponse{.status = 403, .body = std::string(R"({"code":4999})")}});
  // This is open before the request, so it sees what the 403 with code 4999 does to the access.
  AnyBehavior access = ZuCatCatalog::canAccessB(library());
  EXPECT_TRUE(requested().starts_with("error, "));
  world.runFor(1);
  EXPECT_EQ(access->valuesNow()[1], "forceUpdate");
  device.reachability().set("unreachable");
  world.runFor(1);
  EXPECT_EQ(access->valueNow(), true) << "offline the library can be used";
  device.reachability().set("wifi");
  world.runFor(1);
  access->close();

  cloud.faults().add(
      {.method = "POST", .path = "*/proxies/*", .answer = HttpResponse{.status = 201}});
  cloud.faults().add({.method = "GET",
                      .path = "*/proxies/*",
                      .answer = HttpResponse{.body = std::string("proxy")}});
  const std::string path = dataOf(ZuCatProxies::requestZuGenerateProxyP(library(), photo)).toText();
  EXPECT_EQ(LkFileUtils::readFile(path)[0].toText(), "proxy");
  const auto& served = cloud.served();
  // The last two requests are the POST that orders the proxy and the GET that fetches it. Both
  // must use the same URL, so the id filled into the template has to stay the same.
  EXPECT_EQ(served[served.size() - 2].request.url, served.back().request.url);
}

}  // namespace
}  // namespace talvo
