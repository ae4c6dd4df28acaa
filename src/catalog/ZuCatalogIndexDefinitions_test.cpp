/*
 * Checks which index rows the catalog's tables make of single documents, by running a table's map
 * function directly instead of querying an index. Expected rows are compared as text: `rowsOf`
 * finds the table in the fixture's `schema`, collects what its function emits and joins the
 * values. Documents appear in two forms, with `_docType` and `_docId`, or with `type` and `_id` as
 * in the slot store. The last test changes the declarations through a capability filter, which
 * takes effect only when the schema is built again.
 */
#include "catalog/ZuCatalogIndexDefinitions.h"

#include "core/ModuleRegistry.h"
#include "runtime/HxCapabilities.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct ZuCatalogIndexDefinitionsTest : sim::Simulated {
  /// Returns the rows that a table makes of a document, with "-" for absent values.
  std::string rowsOf(const char* table, const Table& document) {
    // The table must exist in the schema, since the result of `find` is used without a check.
    const auto& declared = schema.tables().find(table)->second;
    Emit emit(declared.columns);
    declared.map(document, emit);
    std::string text;
    for (size_t i = 0; i < emit.values().size(); i++) {
      const Value& value = emit.values()[i];
      // Emitted values form one flat list, so the column count decides where rows end: with 4
      // columns, value 4 starts the second row. An absent value gives "-", but an empty text gives
      // nothing between the bars.
      text += (i % declared.columns > 0 ? "|"
               : i > 0                  ? "\n"
                                        : "") +
              (value.isAbsent() ? "-" : value.toText());
    }
    return text;
  }
  /// Like the other `rowsOf`, for a document as JSON with ' instead of ".
  std::string rowsOf(const char* table, const std::string& document) {
    return rowsOf(table, parsed(document));
  }
  // Takes a copy, so the caller's text keeps its quotes. Every ' is replaced, so a value can't
  // contain an apostrophe.
  static Table parsed(std::string document) {
    std::ranges::replace(document, '\'', '"');
    return tableOf(document);
  }

  HxIndexStoreSchema schema = ZuCatalogIndexDefinitions::indexStoreSchema();
  // Both constants end with a comma and have no outer braces, so that a test can add fields and
  // close the document itself.
  const std::string kAsset = "_docType = 'asset', _docId = 'a', ";
  const std::string kThumbnail = "_localOnly = { thumbnail = { md5 = 'm' } }, ";
};

// A new or removed table changes this number, and also the one in `TakesOtherTablesFromTheHost`,
// which removes one table and adds one.
TEST_F(ZuCatalogIndexDefinitionsTest, HasTwentyTables) { EXPECT_EQ(schema.tables().size(), 20); }

TEST_F(ZuCatalogIndexDefinitionsTest, TellsWhatTheGridShows) {
  const std::string kShown = kAsset + kThumbnail;
  // The first column is the aspect ratio: 384 / 512 = 0.75. In the video's case the cropped size
  // wins over 3 by 2, so 2 / 2 = 1, and its duration of 61 / 2 = 30.5 becomes 31. That document
  // has no thumbnail of its own; its rendition link is enough for a row.
  struct {
    std::string document;
    std::string row;
  } cases[] = {
      {kAsset + "width = 30, height = 20", ""},  // nothing to show
      {kShown + "width = 30, height = 20, _deleted = true", ""},
      {kShown + "width = 30", ""},
      {kShown + "width = 384, height = 512, captureDate = '2012:08:15T15:22:29', eventName = 'A B'",
       "0.75|2012:08:15T15:22:29|2012-08-15|-|-|m|A B|a b|0||1000|-|"},
      {"type = 'asset', _id = 'a', width = 3, height = 2, favorites = { u = true, v = '2012' }, "
       "_serverProvidedMetadata = { subtype = 'video', links = { ['/rels/rendition_type/144h'] = { "
       "href = '/x' } } }, video = { duration = { 61, 2 } }, develop = { croppedWidth = 2, "
       "croppedHeight = 2 }",
       "1|-|-|-|-|-|||2||2000|31|u,v"},
      // Wrong values, which other members may write, don't keep the table from being filled.
      {kShown + "width = 3, height = 2, captureDate = {}, eventName = 7, favorites = 'x', "
                "_serverProvidedMetadata = { subtype = 'hologram' }, importSource = 'x', video = 3",
       "1.5|-|-|-|-|m|||0||-|-|"},
  };
  for (const auto& [document, row] : cases)
    EXPECT_EQ(rowsOf("coreInfo", "{" + document + "}"), row) << document;
}

TEST_F(ZuCatalogIndexDefinitionsTest, FindsTagsInFieldsAndTexts) {
  const std::string kShown = "{" + kAsset + kThumbnail;
  EXPECT_EQ(
      rowsOf("tags", kShown + "keywords = { sunset = true, _misc = true }, caption = "
                              "'#Sunset! #\\\"golden hour\\\" #12.5 a@b.c @ Port Ely, Norland' }"),
      "_misc|_misc|k\nsunset|sunset|k\ngolden hour|golden hour|k\n"
      "Norland|norland|g\nPort Ely, Norland|norland<>port ely|g");
  // The tag of a person is the key in `people`, here the list index 1, not the value 'Ann'. The
  // levels come from `place`, not from the caption, and the 7 is skipped because it isn't text.
  EXPECT_EQ(rowsOf("tags", kShown + "people = { 'Ann' }, caption = '@ Nowhere', place = { details "
                                    "= { 'Norland', 7, 'Ely' } } }"),
            "1|1|p\nNorland|norland|g\nEly, Norland|norland<>ely|g");

  // Each level's row repeats the names of the wider ones, so 100,000 levels without a limit would
  // make text that grows with the square of their number.
  std::string caption = "@ ";
  for (int i = 0; i < 100'000; i++) caption += "x,";
  Table hostile = parsed(kShown + "}");
  hostile.set("caption", caption);
  EXPECT_LT(rowsOf("tags", hostile).size(), 10'000);
}

TEST_F(ZuCatalogIndexDefinitionsTest, QueuesWhatHasToBeSent) {
  EXPECT_EQ(rowsOf("zuUploadStatus", "{ _docType = 'album', _docId = 'a', name = 'Norway' }"),
            "notUploaded|album|-|-|-|1|-|1");
  // The last column is `uploadWave`, or 1 in the documents without it. The sixth differs by type:
  // 1, 4 and 9999 in these three cases.
  EXPECT_EQ(rowsOf("zuUploadStatus",
                   "{ _docType = 'album_asset', _docId = 'm', _localOnly = { album = { _id = 'a' "
                   "}, asset = { _id = 'p' }, uploadWave = 3 } }"),
            "notUploaded|album_asset|-|a|p|4|-|3");
  EXPECT_EQ(rowsOf("zuUploadStatus", "{ _docType = 'comment', _docId = 'c', body = 'Oh' }"),
            "notUploaded|comment|-|-|-|9999|-|1");
  // The slot store keeps no upload status.
  EXPECT_EQ(rowsOf("zuUploadStatus", "{ type = 'album', _id = 'a', name = 'Norway' }"), "");
}

TEST_F(ZuCatalogIndexDefinitionsTest, KnowsAlbumsFavoritesAndComments) {
  // One favorite gives two rows, one for everybody's favorites and one with the user's id
  // appended.
  EXPECT_EQ(rowsOf("album_asset", "{" + kAsset + "favorites = { u = true } }"),
            "a|-|favorites|-\na|-|favoritesu|-");
  // Only the id after the last colon of `added_by` reaches the row.
  EXPECT_EQ(rowsOf("album_asset",
                   "{ _docType = 'album_asset', album = { _id = 'n' }, asset = { _id "
                   "= 'a' }, updated = '2012-09-01', added_by = 'urn:account:" +
                       std::string(32, 'e') + "' }"),
            "a|" + std::string(32, 'e') + "|n|2012-09-01");
  EXPECT_EQ(rowsOf("comment",
                   "{ _docType = 'comment', body = 'Oh', _localOnly = { assetId = 'a', "
                   "created = '2012' } }"),
            "a|0|Oh|2012|-|-|-|-");
}

TEST_F(ZuCatalogIndexDefinitionsTest, KnowsWhatTheCachesHold) {
  // Without a `size`, a preview counts as 150000 and an original as 20000000; without an `epoch`,
  // the fourth column is 1. The last column is 0 for the thumbnail, whose link is invalid, and for
  // the preview, whose `revId` is still 'pending'.
  EXPECT_EQ(
      rowsOf("cacheReferences",
             "{" + kAsset +
                 "_localOnly = { preview = { md5 = 'p', revId = 'pending' }, original = { "
                 "epoch = 3 }, originalFilePath = '/o.jpg', thumbnail = { md5 = 't', size = 9 "
                 "} }, _serverProvidedMetadata = { links = { ['/rels/master'] = { href = 'x' "
                 "}, ['/rels/rendition_type/1024'] = { href = 'y' }, "
                 "['/rels/rendition_type/144h'] = { href = 'z', invalid = true } } } }"),
      "t|thumbnail|9|1|0\np|preview|150000|1|0\n/o.jpg|original|20000000|3|1");
  // The service still has the preview of an earlier revision.
  const std::string before(32, 'a'), now(32, 'b');
  // Only the revision in the link varies. The link ends with the older id in both calls, so the
  // match has to come from the part after /revisions/.
  auto previewAt = [&](const std::string& revision) {
    return rowsOf("cacheReferences", "{" + kAsset + "_localOnly = { devSettingsLastSetAtRev = '" +
                                         now + "', preview = { md5 = 'p', revId = '" + now +
                                         "' } }, _serverProvidedMetadata = { links = { "
                                         "['/rels/rendition_type/1024'] = { href = '/revisions/" +
                                         revision + "/renditions/" + before + "' } } } }");
  };
  EXPECT_EQ(previewAt(before), "p|preview|150000|1|0");
  EXPECT_EQ(previewAt(now), "p|preview|150000|1|1");
}

TEST_F(ZuCatalogIndexDefinitionsTest, TakesOtherTablesFromTheHost) {
  device.process().modules().add("Host", [](Module& module) {
    module.functions.emplace(
        "change", Function([](Table tables) {
          tables.set("tags", {});
          tables.set("titles", Table{{"sql", "CREATE TABLE titles( id, title )"},
                                     {"map", Function([](Table document, Function emit) {
                                        emit(document["_docId"], document["title"]);
                                      })}});
          // Only selected photos that have a title.
          Table selected = tables["selectedPhotos"].table();
          // The capture reads the old function before `set` replaces it, so the wrapper calls the
          // original and not itself. `selected` shares its content with the entry in `tables`, so
          // it needn't be stored back.
          selected.set("map",
                       Function([map = selected["map"].function()](Table document, Function emit) {
                         if (document["title"].isText()) map(document, emit);
                       }));
          return tables;
        }));
  });
  const char* kFilter = "ZuCatalogIndexDefinitions.tableDefinitions";
  HxCapabilities::addFilter(kFilter, "host", "Host.change");
  // The fixture built its schema before the filter was added, so it has to be built again.
  schema = ZuCatalogIndexDefinitions::indexStoreSchema();
  EXPECT_EQ(schema.tables().size(), 20);
  EXPECT_FALSE(schema.tables().contains("tags"));
  // Left without its closing brace, so that the checks can add a title or leave it out.
  const std::string kSelected = "{ " + kAsset + "_localOnly = { selected = true }";
  EXPECT_EQ(rowsOf("titles", kSelected + ", title = 'Fjord' }"), "a|Fjord");
  EXPECT_EQ(rowsOf("selectedPhotos", kSelected + ", title = 'Fjord' }"), "1");
  EXPECT_EQ(rowsOf("selectedPhotos", kSelected + " }"), "");
  schema = {};
}

}  // namespace
}  // namespace talvo
