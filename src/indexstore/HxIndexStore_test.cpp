#include "indexstore/HxIndexStore.h"

#include "core/HxUnknown.h"
#include "core/LkTableArchiving.h"
#include "docstore/DocStoreModules.h"
#include "docstore/Field.h"
#include "docstore/HxDocStore.h"
#include "docstore/ZuDocStore.h"
#include "indexstore/HxIndexStoreImp.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"
#include "util/LkBucketBrigade.h"

namespace talvo {
namespace {

using testing::ElementsAre;

HxIndexStoreSchema photoSchema() {
  HxIndexStoreSchema schema;
  schema.addTable(
      {.sql = "CREATE TABLE aspectRatio( aspectRatio )", .map = [](const Table& photo, Emit& emit) {
         static constexpr Field<double> kWidth{"width"}, kHeight{"height"};
         auto width = kWidth.in(photo), height = kHeight.in(photo);
         if (width && height && *width > 0 && *height > 0) emit(*height / *width);
       }});
  schema.addTable(
      {.sql = "CREATE TABLE keywords( keyword )", .map = [](const Table& photo, Emit& emit) {
         static constexpr Field<Table> kKeywords{"keywords"};
         if (auto keywords = kKeywords.in(photo))
           for (auto [keyword, value] : *keywords)
             if (keyword != "_replace") emit(keyword);
       }});
  return schema;
}

/// Rows on one line: "a 1.5, b 1.3".
std::string shown(const Value& answer) {
  if (HxUnknown::isUnknown(answer)) return "unknown";
  if (!Parameter<Rows>::fits(answer)) return answer.toText();
  std::string text;
  for (Row row : Parameter<Rows>::read(answer)) {
    text += text.empty() ? "" : ", ";
    for (size_t i = 0; i < row.size(); i++) text += (i > 0 ? " " : "") + row.value(i).toText();
  }
  return text;
}

struct HxIndexStoreTest : sim::Simulated, testing::WithParamInterface<const char*> {
  HxIndexStoreTest() {
    DocStoreModules::addTo(device.process().modules());
    HxIndexStoreImp::addDefinition(device.process().modules(), "PhotoIndex", &photoSchema);
    if (std::string_view(GetParam()) == "older") {
      older = make<ZuDocStore>(":memory:");
      index = make<HxIndexStore>(older, "PhotoIndex");
    } else {
      framework = HxDocStore::atPath(":memory:");
      index = make<HxIndexStore>(framework, "PhotoIndex");
    }
  }
  void TearDown() override {
    followed.clear();
    older = nullptr;
    framework = nullptr;
    index = nullptr;
    Simulated::TearDown();
  }
  /// Changes a document.
  void send(const std::string& id, std::string_view overlay) {
    if (older) {
      older->applyOverlayToDocumentP(
          {{"docType", "asset"}, {"docId", id}, {"overlay", tableOf(overlay)}});
    } else {
      Table document = tableOf(overlay);
      document.set("_id", id);
      document.set("_slot", "main");
      framework->applyOverlayP(document);
    }
  }
  /// The same, and gives everybody time to take notice.
  void write(const std::string& id, std::string_view overlay) {
    send(id, overlay);
    world.runFor(1);
  }
  std::string ask(std::string_view sql, const Values& arguments = {}) {
    Promise answer = index->queryP(sql, arguments);
    outcomeOf(answer);
    return answer->outcome().isData() ? shown(answer->outcome()[0]) : answer->outcome().message();
  }
  std::vector<std::string>& follow(const Behavior<Rows>& answer) {
    followed.push_back(answer);
    auto& seen = seen_.emplace_back();
    answer->onDataB([&seen](Value rows) { seen.push_back(shown(rows)); });
    return seen;
  }

  Ref<ZuDocStore> older;
  Ref<HxDocStore> framework;
  Ref<HxIndexStore> index;
  std::vector<Behavior<Rows>> followed;  // while somebody holds them
  std::deque<std::vector<std::string>> seen_;
};
INSTANTIATE_TEST_SUITE_P(Store, HxIndexStoreTest, testing::Values("older", "framework"),
                         [](auto& info) { return info.param; });

constexpr const char* kWidestFirst =
    "SELECT docId, aspectRatio FROM aspectRatio ORDER BY aspectRatio DESC";

TEST_P(HxIndexStoreTest, FollowsWhatIsWritten) {
  auto& seen = follow(index->queryB(kWidestFirst));
  world.runFor(1);
  write("a", "{height = 150, width = 100}");
  write("b", "{height = 130, width = 100}");
  write("a", "{foo = \"bar\"}");
  write("b", "{height = {_delete = true}}");
  write("b", "{height = 160}");
  EXPECT_THAT(seen, ElementsAre("unknown", "", "a 1.5", "a 1.5, b 1.3", "a 1.5", "b 1.6, a 1.5"));

  auto& keywords = follow(index->queryB("SELECT docId, keyword FROM keywords ORDER BY keyword"));
  world.runFor(1);
  write("a", "{keywords = {dog = true, cat = true}}");
  write("a", "{keywords = {_replace = true, dog = true, bat = true}}");
  EXPECT_THAT(keywords, ElementsAre("unknown", "", "a cat, a dog", "a bat, a dog"));
}

TEST_P(HxIndexStoreTest, AnswersOnceWithAllThatWasWrittenBefore) {
  for (int i = 0; i < 71; i++) send("p" + std::to_string(i), "{height = 150, width = 100}");
  EXPECT_EQ(ask("SELECT count(*), sum( aspectRatio ) FROM aspectRatio"), "71 106.5");
  EXPECT_EQ(ask("SELECT docId FROM aspectRatio WHERE docId > ? AND aspectRatio > ?", {"p8", 1}),
            "p9");
  EXPECT_EQ(ask("SELECT 1 FROM noSuchTable"),
            "HxIndexStoreQueryServer:queryP: did not find any relevant tables in query SELECT 1 "
            "FROM noSuchTable");
  EXPECT_EQ(ask("SELECT height FROM aspectRatio"),
            "no such column: height, in: SELECT height "
            "FROM aspectRatio");
}

TEST_P(HxIndexStoreTest, FollowsItsInputs) {
  write("a", "{height = 150, width = 100}");
  write("b", "{height = 130, width = 100}");
  Variable<double> least(1.3);
  Behavior photos = index->queryB(
      "SELECT docId FROM aspectRatio WHERE aspectRatio >= ? ORDER BY aspectRatio", {least});
  std::vector<std::string> seen;
  photos->onDataB([&](Value rows) {
    seen.push_back(shown(rows));
    if (Parameter<Rows>::fits(rows))
      seen.back() += " from " + Parameter<Rows>::read(rows).notes().arguments[0].toText();
  });
  world.runFor(1);
  least->set(1.5);
  world.runFor(1);
  write("c", "{height = 115, width = 100}");
  least->set(1);
  world.runFor(1);
  EXPECT_THAT(seen,
              ElementsAre("unknown", " from 1.3", "b, a from 1.3", "a from 1.5", "c, b, a from 1"));

  Variable<std::string> sql("SELECT docId FROM aspectRatio ORDER BY docId");
  auto& ids = follow(index->queryB(sql));
  world.runFor(1);
  sql->set("SELECT docId FROM aspectRatio ORDER BY docId DESC");
  world.runFor(1);
  sql->setError("No such view");
  EXPECT_THAT(ids, ElementsAre("unknown", "a, b, c", "c, b, a"));
}

TEST_P(HxIndexStoreTest, LooksForGivenDocuments) {
  constexpr const char* kSql = "SELECT docId FROM aspectRatio JOIN TEMP_ids USING( docId )";
  for (auto id : {"a", "b", "c"}) write(id, "{height = 150, width = 100}");
  Table some = Table::list({"b", "c", "d"});
  auto& seen = follow(index->queryB(kSql, {}, {.tempIds = some}));
  world.runFor(1);
  Promise others = index->queryP(kSql, {}, Table::list({"a"}));
  outcomeOf(others);
  EXPECT_EQ(shown(others->outcome()[0]), "a");
  write("d", "{height = 150, width = 100}");
  EXPECT_THAT(seen, ElementsAre("unknown", "", "b, c", "b, c, d"));
}

TEST_P(HxIndexStoreTest, StartsWithWhatIsKnown) {
  write("a", "{height = 150, width = 100}");
  ask("SELECT 1 FROM aspectRatio");
  auto again = [&](const LiveOptions& options) {
    auto& seen = follow(index->queryB(kWidestFirst, {}, options));
    world.runFor(1);
    followed.clear();
    return seen;
  };
  EXPECT_THAT(again({.cacheKey = "grid"}), ElementsAre("unknown", "a 1.5"));
  EXPECT_THAT(again({.cacheKey = "grid"}), ElementsAre("a 1.5"));
  EXPECT_THAT(again({.cacheKey = "list"}), ElementsAre("unknown", "a 1.5"));
  LkBucketBrigade::purgeAllBrigades();
  world.runFor(5);
  EXPECT_THAT(again({.cacheKey = "grid"}), ElementsAre("unknown", "a 1.5"));
}

}  // namespace
}  // namespace talvo
