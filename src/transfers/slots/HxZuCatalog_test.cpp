/*
 * Tests which ids and paths a catalog accepts, and what it reports for others, with a user signed
 * in to a simulated service.
 */
#include "transfers/slots/HxZuCatalog.h"

#include "accounts/SignInFixture.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct HxZuCatalogTest : sim::Simulated {
  HxZuCatalogTest() { addModulesForAccountsTo(device.process().modules()); }
  // The user is closed and released while the simulation still exists.
  void TearDown() override {
    user->close();
    user = nullptr;
    Simulated::TearDown();
  }
  HxZuCatalog catalog(std::string_view idOrHref) { return {"https://api.example", idOrHref, user}; }
  // Has to be declared before `user`, whose initializer signs up and signs in through it.
  cloud::SimulatedService cloud{world};
  Ref<ZuUser> user = signIn(cloud, cloud.signUp("ada@example.com"));
};

TEST_F(HxZuCatalogTest, KnowsIdAndPath) {
  const std::string id(32, 'a');
  EXPECT_EQ(catalog(id).catalogHref(), "/v1.0/catalogs/" + id);
  EXPECT_EQ(catalog("/v2/catalogs/" + id).catalogId(), id);
  // The 31 digits still match the pattern for the path, so it is the check of the id that fails.
  const std::string shorter = id.substr(1);
  EXPECT_EQ(errorOf([&] { catalog(shorter); }), "HxZuCatalog: catalog ID malformed: " + shorter);
  EXPECT_EQ(errorOf([&] { catalog("../" + id); }),
            "HxZuCatalog: catalog HREF malformed: /v1.0/catalogs/../" + id);
  EXPECT_EQ(errorOf([&] { catalog(id).getP("https://elsewhere"); }),
            "HxZuCatalog: URL is not relative: https://elsewhere");
}

}  // namespace
}  // namespace talvo
