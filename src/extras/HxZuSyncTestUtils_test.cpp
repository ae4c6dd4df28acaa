/*
 * Runs complete sync cycles with the fake user and the fake uploader, on a store that has one
 * local edit. The first cycle fails because no result is set for the edited album. The second runs
 * on the same store after the result has been added, and succeeds. The recorded requests and the
 * contents of the store then show what went through the fakes.
 */
#include "extras/HxZuSyncTestUtils.h"

#include "accounts/SignInFixture.h"
#include "accounts/ZuCatalogUrls.h"
#include "catalog/CatalogModules.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::HasSubstr;

struct HxZuSyncTestUtilsTest : sim::Simulated {
  HxZuSyncTestUtilsTest() {
    addModulesForAccountsTo(device.process().modules());
    CatalogModules::addTo(device.process().modules());
    device.process().provide(
        std::make_shared<ServiceAccess>(ServiceAccess{"https://photos.example", "", ""}));
  }
  // Repeating one digit 32 times gives ids that are easy to tell apart: 1 is the catalog, 2 the
  // service's album, 3 the locally edited album, and a the user.
  static std::string id(char digit) { return std::string(32, digit); }
};

TEST_F(HxZuSyncTestUtilsTest, TryASyncWithoutAService) {
  const HxZuSyncTestUtils::LogRecord log;
  const std::string catalog = ZuCatalogUrls::catalogUrl(id('1'));
  for (const auto& [path, body] :
       {std::pair{"", R"({"links":{"/rels/albums":{"href":"/a"},"/rels/updates":{"href":"/u"},
                                   "/rels/catalog_spaces":{"href":"/s"}}})"},
        {"/users", R"([{"role":"owner"}])"},
        {"/updates", R"({"updates":[{"_id":"22222222222222222222222222222222","type":"album",
                                     "name":"Norway"}]})"}})
    log.userGetPutResponse.set(catalog + path, Outcome::data(body, Table{{"status_code", "200"}}));

  const Ref<ZuUser> ada =
      HxZuSyncTestUtils::makeFakeZuUser(log, {{"_id", id('a')}, {"first_name", "Ada"}});
  const Ref<ZuDocStore> store = HxZuSyncTestUtils::makeFakeDocStore(Table::list(
      {Table{{"docType", "album"}, {"docId", id('3')}, {"overlay", Table{{"name", "Sweden"}}}}}));
  const auto index = make<HxIndexStore>(store, "ZuCatalogIndexDefinitions");
  const Behavior<std::string> name = ada->firstNameB();
  // Each call builds a new cycle, but store, index and user are shared, so an edit left over from
  // one call is there for the next.
  auto sync = [&] {
    const HxZuSyncCycle::Cycle cycle = HxZuSyncCycle::runOneCycleP(
        {.download = {.docStore = store,
                      .indexStore = index,
                      .zuUser = ada,
                      .catalogId = id('1'),
                      .catalogUrl = catalog},
         .uploadP = HxZuSyncTestUtils::makeFakeZuCentralUploadTask(log)});
    const std::string outcome = outcomeOf(cycle.done);
    cycle.activityE->close();
    return outcome;
  };
  // The edit of album 3 is offered to the uploader, which raises an Error.
  EXPECT_THAT(sync(), HasSubstr("Unit Test Needs Updating"));
  log.zuCentralUploadResults.set("album" + id('3'), Outcome::data(true));
  EXPECT_EQ(sync(), "data, true, 1");
  EXPECT_EQ(name->valueNow(), "Ada");
  // The failed attempt was recorded as entry 1, so the successful one is entry 2. Its status is
  // still "notUploaded", since the failure left the edit waiting.
  EXPECT_EQ(onOneLine(log.zuCentralUploads.all()[2]),
            "{catalogUrl = \"" + catalog + "\",docId = \"" + id('3') +
                "\",docType = \"album\",uploadStatus = \"notUploaded\",}");
  const auto received = store->docValueOnceP("album", id('2'));
  // Called for its waiting; the text is dropped, and the outcome is read in the next line.
  outcomeOf(received);
  EXPECT_EQ(received->outcome()[0].table()["name"], "Norway");

  // No answer is set for this URL. The request fails, but is recorded as the last one.
  EXPECT_EQ(outcomeOf(ada->putP(catalog + "/albums", "{}")), "error, No GET data");
  const Table requests = log.userGetPutRequests.all();
  // Positions start at 1. The first entry is the catalog, as requests for the profile aren't
  // recorded.
  EXPECT_EQ(requests[1].table()["url"], catalog);
  EXPECT_EQ(requests[requests.length()].table()["body"], "{}");

  // What depends on the store and the user is closed before them.
  name->close();
  index->close();
  store->close();
  ada->close();
}

}  // namespace
}  // namespace talvo
