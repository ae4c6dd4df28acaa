#include "docstore/slots/DocumentFormat.h"

#include <cmath>

#include "core/Call.h"
#include "core/LkTableUtils.h"
#include "testing/Documents.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using DocumentFormatTest = sim::Simulated;

TEST_F(DocumentFormatTest, SplitsAndHashes) {
  Table document = doc("testDocId", {{"test", 42}, {"_localOnly", Table{{"foo", "bar"}}}});
  auto prepared = DocumentFormat::prepare("setDocValue", document);
  EXPECT_EQ(prepared.body.archive, "{\n\ttest = 42,\n}");
  EXPECT_EQ(prepared.body.hash, "126bab09153c738835bc099033fcb53a3876cd18");
  EXPECT_EQ(prepared.annotation.archive, "{\n\t_localOnly = {\n\t\tfoo = \"bar\",\n\t},\n}");

  Table back = DocumentFormat::read("testDocId", "main", 7, prepared.body.hash,
                                    prepared.body.archive, prepared.annotation.archive);
  document.set("_hash", prepared.body.hash);
  document.set("_changeCounter", 7);
  EXPECT_TRUE(LkTableUtils::deepEquals(back, document));

  auto deleted = DocumentFormat::prepare("setDocValue", doc("testDocId", {{"_deleted", true}}));
  auto empty = DocumentFormat::prepare("setDocValue", doc("testDocId", {}));
  EXPECT_EQ(deleted.body.archive, "{\n\t_deleted = true,\n}");
  EXPECT_EQ(empty.body.archive, "{\n}");
  EXPECT_EQ(empty.body.hash, deleted.annotation.hash);
}

TEST_F(DocumentFormatTest, RefusesWhatCanNotBeADocument) {
  auto nested = [](Value key, Value value) {
    return doc("testDocId", {{"list", Table{{"inner", Table{{key, value}}}}}});
  };
  const struct {
    Table document;
    const char* fault;
  } cases[] = {
      {doc("testDocId",
           {{"a", Table::list({"b", 1.5, false})}, {"_syncStatus", Table::list({"a"})}}),
       "no error"},
      {nested(42, "c"), "no error"},
      {nested(-0.5, "c"), "no error"},
      {nested("Jürgen", true), "no error"},
      {nested("_wip", true), "no error"},
      {doc("testDocId", {{"_deleted", true}, {"_localOnly", 1}}), "no error"},
      {doc("testDocId", {{"_deleted", false}, {"title", 1}}), "no error"},
      {{}, "HxDocStoreImp:setDocValue: _id must be non-empty string"},
      {{{"_id", 4}}, "HxDocStoreImp:setDocValue: _id must be non-empty string"},
      {{{"_id", "ok"}, {"_slot", ""}}, "HxDocStoreImp:setDocValue: _slot must be non-empty string"},
      {doc("testDocId", {{"_deleted", true}, {"title", 1}}),
       "body must be empty if _deleted is true"},
      {doc("testDocId", {{"_transient", 1}}),
       "value contains key with leading underscore (_transient)"},
      {nested("_replace", true), "value contains key with leading underscore (_replace)"},
      {doc("testDocId", {{"", 1}}), "value contains empty string as key"},
      {nested("", 1), "value contains empty string as key"},
      {doc("testDocId", {{"foo\nbar", 1}}),
       "value contains k with non-ASCII characters (foo\nbar)"},
      {doc("testDocId", {{"straße", 1}}), "value contains k with non-ASCII characters (straße)"},
      {nested("foo\nbar", 1), "value contains key that is no printable text (foo\nbar)"},
      {nested("J\xfcrgen", 1), "value contains key that is no printable text (J\xfcrgen)"},
      {doc("testDocId", {{42, 1}}), "numeric keys not allowed at top level of doc value"},
      {doc("testDocId", {{true, 1}}), "key true is of type boolean, must be string"},
      {nested(true, 1), "key true is of type boolean, must be string or number"},
      {nested(INFINITY, 1), "key inf is an invalid number"},
      {nested("a", -INFINITY), "value -inf is an invalid number"},
      {doc("testDocId", {{"a", NAN}}), "value nan is an invalid number"},
      {doc("testDocId", {{"a", Function([] {})}}),
       "value at key a is of type function (must be scalar or table)"},
  };
  for (auto& [document, fault] : cases)
    EXPECT_EQ(errorOf([&] { DocumentFormat::prepare("setDocValue", document); }), fault);
}

}  // namespace
}  // namespace talvo
