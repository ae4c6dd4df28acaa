/*
 * Tests the verdicts on single binaries and the rows that the index map makes of them. Documents
 * are written as table text, and most start from an asset with a self link, to which a case adds
 * links and marks. The first test runs one list of cases over a rendition, a proxy and the master.
 * The second calls the map directly, without a store.
 */
#include "transfers/slots/HxZuBinaryUploadUtils.h"

#include "indexstore/HxIndexStoreSchema.h"
#include "runtime/HxCapabilities.h"
#include "testing/Documents.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace HxZuBinaryUploadUtils;

struct HxZuBinaryUploadUtilsTest : sim::Simulated {
  /// An asset that the service knows, with further links and marks.
  static Table asset(const std::string& links = "", const std::string& marks = "") {
    // The comma after the self link stays even if `links` is empty, so the text relies on a
    // trailing comma being allowed.
    return tableOf(
        R"({type = "asset", _serverProvidedMetadata = {links = {["self"] = {href = "/a"}, )" +
        links + "}}, _localOnly = {" + marks + "}}");
  }
};

TEST_F(HxZuBinaryUploadUtilsTest, TellWhatTheServiceLacks) {
  const struct {
    // Lambdas without captures convert to this pointer, which gives the three checks one
    // signature.
    Verdict (*rule)(const Table&);
    std::string relation;
    // The text around a mark puts it where the check looks. A rendition's mark is nested under its
    // type and needs a closing brace, while the master's mark has no such level.
    std::string markBegins, markEnds;
  } rules[] = {
      {[](const Table& asset) { return shouldUploadRendition(asset, "144h"); },
       "/rels/rendition_type/144h", R"(renditions = {["144h"] = )", "}"},
      {[](const Table& asset) { return shouldUploadProxy(asset, "2048"); }, "/rels/proxy_type/2048",
       R"(proxy = {["2048"] = )", "}"},
      {shouldUploadMaster, "/rels/master", "master = ", ""},
  };
  for (const auto& [rule, relation, markBegins, markEnds] : rules) {
    SCOPED_TRACE(relation);
    // Checks the flag along with the reason; a case that expects an upload passes true.
    auto reasonFor = [&](const Table& document, bool upload = false) {
      Verdict verdict = rule(document);
      EXPECT_EQ(verdict.upload, upload);
      return std::string(verdict.reason);
    };
    auto mark = [&](const std::string& mark) { return markBegins + mark + markEnds; };
    const std::string current = "[\"" + relation + "\"] = {href = \"/b\"}";
    const std::string invalid = "[\"" + relation + "\"] = {href = \"/b\", invalid = true}";
    EXPECT_EQ(reasonFor(tableOf(R"({type = "album"})")), "notAsset");
    EXPECT_EQ(reasonFor(tableOf(R"({type = "asset"})")), "metadataNotUploaded");
    // Has both marks, to show that a missing binary is reported before an error.
    EXPECT_EQ(reasonFor(asset("", mark("{missing = true, error = \"415\"}"))),
              "itemMissingLocally");
    // The link is current here, so this fails if the link is tested before the mark.
    EXPECT_EQ(reasonFor(asset(current, mark("{error = \"415\"}"))), "itemFailedToUpload");
    EXPECT_EQ(reasonFor(asset(), true), "itemNotUploaded");
    EXPECT_EQ(reasonFor(asset(invalid), true), "itemIsInvalid");
    EXPECT_EQ(reasonFor(asset(current)), "itemIsCurrent");
  }
  EXPECT_NE(errorOf([] { shouldUploadRendition(asset(), ""); }), "no error");
}

TEST_F(HxZuBinaryUploadUtilsTest, ListWhatIsMissing) {
  // Expects the defaults, so it has to run before the capabilities are set.
  EXPECT_THAT(getRenditionTypes(), testing::ElementsAre("144", "thumbnail2x", "1024", "2048"));
  HxCapabilities::setCapability("HxZuBinaryUploader.renditionTypes", "144h,1024");
  HxCapabilities::setCapability("HxZuBinaryUploader.proxyTypes", "2048");
  HxIndexStoreSchema schema;
  generateIndexSchema(schema);
  const auto& table = schema.tables().at("missingRenditionsOnZu");
  auto rowsOf = [&](const Table& document) {
    Emit emit(table.columns);
    table.map(document, emit);
    std::string rows;
    for (const Value& value : emit.values()) rows += value.toText() + " ";
    return rows;
  };
  // The date is nil because the asset has none, and the two spaces after "master" enclose its
  // empty type.
  EXPECT_EQ(rowsOf(asset()),
            "nil rendition 144h 1 nil rendition 1024 2 nil proxy 2048 3 nil master  4 ");
  EXPECT_EQ(rowsOf(tableOf(R"({type = "album"})")), "");
}

}  // namespace
}  // namespace talvo
