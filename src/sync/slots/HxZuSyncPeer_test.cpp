/*
 * Runs the peer against a simulated cloud service and checks both what it reports back and which
 * HTTP requests it makes. `send` parses a handwritten update, waits in simulated time for the
 * peer's answer, and joins refusals and requests into one text that the tests compare or search.
 * The service keeps its state during a test, so the order of the sends matters: later steps delete
 * or read back what earlier ones uploaded. Failures are injected as faults that replace the
 * service's answer to a single request.
 */
#include "sync/slots/HxZuSyncPeer.h"

#include "accounts/SignInFixture.h"
#include "accounts/ZuCatalogUrls.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct HxZuSyncPeerTest : sim::Simulated {
  void SetUp() override {
    addModulesForAccountsTo(device.process().modules());
    user = signIn(cloud, ann);
    // The catalog must exist before the peer uses it, so it is created directly on the service.
    // Its id, id(0), is also what `send` looks for in the URLs.
    cloud.answer(ann.request("PUT", "/v1.0/catalogs/" + id(0), R"({"name":"Norway"})"));
    peer = make<HxZuSyncPeer>(HxZuCatalog(ZuCatalogUrls::baseServerUrl(), id(0), user));
    world.runFor(10);  // the app also asks who has signed in
    // The tests provoke refusals on purpose, so lesser messages of this log are kept out of their
    // output.
    LkLogging::log("HxZuSyncPeer :: upload").setLevel(Log::Level::FATAL);
  }
  void TearDown() override {
    // The peer is closed before the user it works for, and both references are dropped before the
    // base class checks that no object is still alive.
    peer->close();
    user->close();
    peer = nullptr;
    user = nullptr;
    Simulated::TearDown();
  }
  // Gives 32 characters for a one-digit number, a length that `send` relies on. A number such as
  // 10 would give 33.
  static std::string id(int number) { return std::string(31, '0') + std::to_string(number); }

  /// Sends an update. Returns the refusals, followed by the requests that the peer made.
  std::string send(const std::string& update) {
    // Forgets the requests of earlier sends, so that the text holds just those that this update
    // causes.
    cloud.served().clear();
    Table record = tableOf(update);
    // Updates without an id all concern the same document, id(1), so one send can change or delete
    // what another has created.
    if (record["_id"].isAbsent()) record.set("_id", id(1));
    Promise<Table> refusals = peer->sendUpdatesP(Table::list({record}));
    outcomeOf(refusals);
    // An empty table of refusals becomes "{}", which is why an accepted update's text begins with
    // that.
    std::string text = onOneLine(refusals->outcome()[0]);
    for (const cloud::Served& served : cloud.served()) {
      const std::string& url = served.request.url;
      // Skips the catalog's 32-character id, which the URL must contain. "/assets/" and an id are
      // 8 + 32 = 40 characters, so a cut at 41 keeps such a path whole and shortens the longer
      // path of a membership.
      text += " " + served.request.method + " " + url.substr(url.find(id(0)) + 32, 41) + " " +
              std::string(served.request.body.view());
    }
    return text;
  }

  cloud::SimulatedService cloud{world};
  cloud::User ann = cloud.signUp("ann@example.com", "secret", "Ann", "Example");
  Ref<ZuUser> user;
  Ref<HxZuSyncPeer> peer;
};

TEST_F(HxZuSyncPeerTest, SendsWhatHasChanged) {
  const std::string asset = "/assets/" + id(1);
  EXPECT_THAT(send("{_timestamp = \":new:\", width = 3, type = \"asset\", "
                   "_fullDocValue = {type = \"asset\", width = 3}}"),
              HasSubstr("{} PUT " + asset));
  // A changed table is sent completely, with marks for removed fields. An incomplete position isn't
  // sent.
  const std::string changed = send(
      "{_timestamp = \"t\", caption = {_delete = true}, favorites = {a = {_delete = true}}, "
      "location = {latitude = 1}, _localOnly = {path = \"/home\"}, "
      "_fullDocValue = {type = \"asset\", favorites = {b = true}, location = {latitude = 1}}}");
  // The caption is marked as removed and missing from the full value, so it has to be sent as an
  // explicit null.
  EXPECT_THAT(changed, HasSubstr(R"("caption":null)"));
  // The null for `a` comes from the change and `b` from the full value: the body combines the two.
  EXPECT_THAT(changed, HasSubstr(R"("favorites":{"a":null,"b":true})"));
  EXPECT_THAT(changed, testing::Not(HasSubstr("latitude")));
  EXPECT_THAT(changed, testing::Not(HasSubstr("/home")));

  // Comparing the whole text also proves that neither `type` nor `_localOnly` is in the body.
  EXPECT_EQ(send("{_id = \"" + id(2) +
                 "\", name = \"Norway\", type = \"album\", _localOnly = {x = 1}, "
                 "_fullDocValue = {type = \"album\", name = \"Norway\"}}"),
            "{} PUT /albums/" + id(2) + " {\"name\":\"Norway\"}");
  const std::string membership = "{album = {_id = \"" + id(2) + "\"}, asset = {_id = \"" + id(1) +
                                 "\"}, type = \"album_asset\"}";
  // The membership has an id of its own, id(3), but the request goes to a path below its album.
  EXPECT_THAT(send("{_id = \"" + id(3) + "\", _fullDocValue = " + membership + "}"),
              HasSubstr("{} PUT /albums/" + id(2)));
  // A deleted document's full value is empty, so its type and its album can only come from the
  // value agreed before.
  EXPECT_THAT(
      send("{_deleted = true, _fullDocValue = {}, _previouslyAgreedValue = " + membership + "}"),
      HasSubstr("{} DELETE /albums/" + id(2)));
  // The second round deletes an asset that the first has already deleted, and must not be refused
  // either.
  for (int i = 0; i < 2; i++)  // gone is gone
    EXPECT_EQ(send("{_deleted = true, _fullDocValue = {}, "
                   "_previouslyAgreedValue = {type = \"asset\"}}"),
              "{} DELETE " + asset + " ");
}

TEST_F(HxZuSyncPeerTest, RefusesOnlyWhatCantBeSent) {
  // The first two rows expect no refusal: a catalog document, and a deletion without a previously
  // agreed value, have nothing to upload. The others expect the message of their refusal.
  const struct {
    const char* update;
    const char* refusal;
  } cases[] = {
      {"{_fullDocValue = {type = \"catalog\"}}", "{}"},
      {"{_deleted = true, _fullDocValue = {}}", "{}"},
      {"{_fullDocValue = {x = 1}}", "Can not upload documents without a 'type' member"},
      {"{_fullDocValue = {type = \"comment\"}}", "No upload function for doc type comment"},
      {"{_timestamp = \":new:\", _fullDocValue = {type = \"asset\"}}",
       "Apparently incomplete 'new' delta"},
  };
  for (auto& [update, refusal] : cases) EXPECT_THAT(send(update), HasSubstr(refusal)) << update;

  const std::string album = "{name = \"x\", _fullDocValue = {type = \"album\", name = \"x\"}}";
  // At status 400 this header decides: with it the refusal is permanent, without it the refusal
  // just names the status.
  const HttpHeaders fromService{{"X-Result-Code", "1005"}};
  for (const auto& [status, headers, refusal] : {std::tuple{400, fromService, "permanent = true"},
                                                 {400, HttpHeaders(), "\"400\""},
                                                 {403, fromService, "\"403\""},
                                                 {404, fromService, "isEarly = true"},
                                                 {429, fromService, "\"429\""},
                                                 {503, fromService, "\"503\""}}) {
    // The fault is used up by one request, so each status meets the one send that follows.
    cloud.faults().add(
        {.times = 1,
         .answer = HttpResponse{.status = status, .headers = headers, .body = std::string("{}")}});
    EXPECT_THAT(send(album), HasSubstr(refusal)) << status;
  }
}

TEST_F(HxZuSyncPeerTest, ReadsTheFeed) {
  send("{_timestamp = \":new:\", width = 3, _fullDocValue = {type = \"asset\", width = 3}}");
  send("{name = \"x\", _id = \"" + id(2) + "\", _fullDocValue = {type = \"album\", name = \"x\"}}");
  auto read = [&](const Value& since) {
    Promise<Table> answer = peer->changedDocsP(since);
    EXPECT_THAT(outcomeOf(answer), testing::StartsWith("data"));
    return answer->outcome()[0].table();
  };
  // An absent position reads the feed from its beginning.
  const Table first = read({});
  // The length counts the two documents, not the field `continueFrom` that the same table carries.
  ASSERT_EQ(first.length(), 2);
  const Table asset = first[1].table(), album = first[2].table();
  EXPECT_EQ(asset["width"], 3);
  EXPECT_EQ(asset["type"], "asset");
  EXPECT_TRUE(asset["_timestamp"].isText());
  EXPECT_EQ(asset["_serverProvidedMetadata"].table()["hxZuPayloadHash"].text().size(), 40);
  EXPECT_EQ(album["name"], "x");
  // The service's links belong under the metadata, so that they aren't mistaken for a field of the
  // album.
  EXPECT_TRUE(album["_serverProvidedMetadata"].table()["links"].isTable());
  EXPECT_TRUE(album["links"].isAbsent());

  send("{_deleted = true, _fullDocValue = {}, _previouslyAgreedValue = {type = \"asset\"}}");
  // Continuing from the first answer's position must give the deletion alone, without repeating
  // the two uploads.
  const Table next = read(first["continueFrom"]);
  ASSERT_EQ(next.length(), 1);
  EXPECT_EQ(next[1].table()["_deleted"], true);
}

TEST_F(HxZuSyncPeerTest, TellsOnlyTheUserWhatCouldNotBeSent) {
  cloud.faults().add({.times = 1, .answer = HttpResponse{.status = 400}});
  send("{name = \"Clinic\", _fullDocValue = {type = \"album\", name = \"Clinic\"}}");
  EXPECT_THAT(onOneLine(peer->diagnosticLogEntries()["recentErrors"]), HasSubstr("Clinic"));
  // A second user's peer for the same catalog must not show the album name that the first user's
  // failed upload left behind.
  auto eve = ZuUser::make(cloud.signUp("eve@example.com").id);
  auto next = make<HxZuSyncPeer>(HxZuCatalog(ZuCatalogUrls::baseServerUrl(), id(0), eve));
  EXPECT_TRUE(next->diagnosticLogEntries()["recentErrors"].table().empty());
  next->close();
  eve->close();
}

}  // namespace
}  // namespace talvo
