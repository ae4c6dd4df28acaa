#pragma once

// What the tests of index stores share: photos in a store of either kind, and an index with two
// small tables.

#include <deque>

#include "core/HxArguments_uuid.h"
#include "core/HxUnknown.h"
#include "docstore/DocStoreModules.h"
#include "docstore/Field.h"
#include "docstore/overlay/ZuDocStore.h"
#include "docstore/slots/HxDocStore.h"
#include "indexstore/HxIndexStore.h"
#include "indexstore/HxIndexStoreImp.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"
#include "util/LkStringUtils.h"

namespace talvo {

/// The id of the photo that a test calls "p7". Ids have the order of their names.
inline std::string idOf(std::string_view name) {
  std::string id = LkStringUtils::convertToHex(name);
  id.resize(32, '0');
  return id;
}
/// Returns the name that tests use for an id; any other text as it is.
inline std::string nameOf(const std::string& text) {
  if (!HxArguments_uuid::isUuid(std::string_view(text))) return text;
  std::string name;
  for (size_t i = 0; text.substr(i, 2) != "00"; i += 2)
    name += static_cast<char>(std::stoi(text.substr(i, 2), nullptr, 16));
  return name;
}

/// Returns an answer as one line of text, such as "a 1.5, b 1.3".
inline std::string shown(const Value& answer) {
  if (HxUnknown::isUnknown(answer)) return "unknown";
  if (!Parameter<Rows>::fits(answer)) return answer.toText();
  std::string text;
  for (Row row : Parameter<Rows>::read(answer)) {
    text += text.empty() ? "" : ", ";
    for (size_t i = 0; i < row.size(); i++)
      text += (i > 0 ? " " : "") + nameOf(row.value(i).toText());
  }
  return text;
}

/// Runs each test with both kinds of store; see `INDEX_TESTS`.
struct IndexFixture : sim::Simulated, testing::WithParamInterface<const char*> {
  IndexFixture() {
    DocStoreModules::addTo(device.process().modules());
    HxIndexStoreImp::addDefinition(device.process().modules(), "PhotoIndex", [this] {
      HxIndexStoreSchema schema;
      schema.addTable({.tableName = "aspectRatio",
                       .fields = {"aspectRatio", "thumbnailMD5"},
                       .niceToHave = {"thumbnailMD5"},
                       .mapVersion = mapVersion,
                       .map = [this](const Table& photo, Emit& emit) {
                         static constexpr Field<double> kWidth{"width"}, kHeight{"height"};
                         mapped++;
                         if (photo["fault"].isTrue()) throw Error("This photo can't be mapped");
                         auto width = kWidth.in(photo), height = kHeight.in(photo);
                         if (width && height && *width > 0) emit(*height / *width, photo["md5"]);
                       }});
      schema.addTable(
          {.sql = "CREATE TABLE keywords( keyword )", .map = [](const Table& photo, Emit& emit) {
             static constexpr Field<Table> kKeywords{"keywords"};
             if (auto keywords = kKeywords.in(photo))
               for (auto [keyword, value] : *keywords)
                 if (keyword != "_replace") emit(keyword);
           }});
      return schema;
    });
  }
  void TearDown() override {
    close();
    Simulated::TearDown();
  }

  bool isOverlayStore() const { return GetParam() == std::string_view("overlay"); }
  /// Opens the documents of a catalog, or new ones in memory.
  void openDocuments(const std::string& place) {
    if (isOverlayStore()) {
      overlayStore = make<ZuDocStore>(place);
    } else {
      slotStore = place[0] == ':' ? HxDocStore::atPath(place) : HxDocStore::ofCatalog(place);
    }
  }
  /// Opens the documents as `openDocuments` does, and their index.
  void open(const std::string& place = ":memory:") {
    openDocuments(place);
    index = overlayStore ? make<HxIndexStore>(overlayStore, "PhotoIndex")
                         : make<HxIndexStore>(slotStore, "PhotoIndex");
  }
  /// Closes documents and index, and ends their workers.
  void close() {
    followed.clear();
    for (const Ref<Closeable>& store :
         std::initializer_list<Ref<Closeable>>{index, overlayStore, slotStore})
      if (store) store->close();
    index = nullptr;
    overlayStore = nullptr;
    slotStore = nullptr;
    world.runFor(1);
  }

  /// Changes a document by an overlay.
  Running<> send(std::string_view name, std::string_view overlay) {
    const std::string id = idOf(name);
    Table changes = tableOf(overlay);
    if (overlayStore) return overlayStore->editP("asset", id, changes);
    changes.set("_id", id);
    changes.set("_slot", "main");
    return slotStore->applyOverlayP(changes);
  }
  /// Changes the documents p0, p1 and so on.
  void sendMany(int count, std::string_view overlay) {
    for (int i = 0; i < count; i += 100) {
      Table ids;
      Table documents;
      for (int n = i; n < std::min(count, i + 100); n++) {
        ids.append(idOf("p" + std::to_string(n)));
        Table document = tableOf(overlay);
        document.set("_id", ids[ids.length()]);
        document.set("_slot", "main");
        documents.append(document);
      }
      if (overlayStore) {
        overlayStore->applyOverlayToDocumentP(
            {{"docType", "asset"}, {"docIds", ids}, {"overlay", tableOf(overlay)}});
      } else {
        slotStore->bulkSetDocValueP(documents);
      }
    }
  }
  /// Changes a document, and lets enough time pass for everybody to take notice.
  void write(std::string_view name, std::string_view overlay) {
    outcomeOf(send(name, overlay));
    world.runFor(1);
  }
  /// Returns the rows of a query, or why there are none.
  std::string ask(std::string_view sql, const Values& arguments = {}) {
    Promise answer = index->queryP(sql, arguments);
    outcomeOf(answer);
    return answer->outcome().isData() ? shown(answer->outcome()[0]) : answer->outcome().message();
  }
  /// Records the answers of a live query from now on, in the returned list.
  std::vector<std::string>& follow(const Behavior<Rows>& answer) {
    followed.push_back(answer);
    auto& seen = seen_.emplace_back();
    answer->onDataB([&seen](Value rows) { seen.push_back(shown(rows)); });
    return seen;
  }

  /// Returns what the index contains, as text.
  std::string indexed() {
    return ask("SELECT docId, aspectRatio, thumbnailMD5 FROM aspectRatio ORDER BY docId") + "; " +
           ask("SELECT docId, keyword FROM keywords ORDER BY docId, keyword");
  }
  /// Returns what `indexed` should return, calculated from the documents.
  std::string expected() {
    std::map<std::string, Table> documents;
    for (int64_t from = 0, next = 1; from != next;) {
      from = next;
      Promise page = overlayStore
                         ? overlayStore->changedDocsP({{"fromChangeCounter", from}})
                         : slotStore->changedDocsP({{"fromChangeCounter", from}, {"slot", "main"}});
      outcomeOf(page);
      if (!page->outcome().isData()) return page->outcome().message();
      Table found = page->outcome()[0].table();
      for (const Value& document : found.items())
        documents[document.table()[overlayStore ? "_docId" : "_id"].toText()] = document.table();
      next = static_cast<int64_t>(found["continueFrom"].number());
    }
    std::string ratios, keywords;
    for (auto& [id, photo] : documents) {
      const std::string name = nameOf(id);
      if (photo["width"].isNumber() && photo["width"] != 0 && photo["height"].isNumber())
        ratios += (ratios.empty() ? "" : ", ") + name + " " +
                  Value(photo["height"].number() / photo["width"].number()).toText() + " " +
                  photo["md5"].toText();
      if (photo["keywords"].isTable())
        for (auto [keyword, value] : photo["keywords"].table())
          if (keyword != "_replace")
            keywords += (keywords.empty() ? "" : ", ") + name + " " + keyword.toText();
    }
    return ratios + "; " + keywords;
  }
  /// Returns the path of the catalog's index.
  std::string indexPath() {
    std::string folder =
        device.disk().folders().paths.at("spindaraDocuments") + "/" + kCatalog + "/Catalog.zucat/";
    return folder + (isOverlayStore() ? "index" : "database.hxindex");
  }
  static constexpr const char* kCatalog = "0123456789abcdef0123456789abcdef";

  Ref<ZuDocStore> overlayStore;  // exactly one of these is set
  Ref<HxDocStore> slotStore;
  Ref<HxIndexStore> index;
  std::vector<Behavior<Rows>> followed;
  std::string mapVersion = "1";  // of the table "aspectRatio", for the next worker
  unsigned mapped = 0;           // how often its map was called

 private:
  std::deque<std::vector<std::string>> seen_;
};

#define INDEX_TESTS(fixture)                                                    \
  INSTANTIATE_TEST_SUITE_P(Store, fixture, testing::Values("overlay", "slots"), \
                           [](const auto& info) { return info.param; })

}  // namespace talvo
