#include "docstore/Field.h"

#include "docstore/overlay/LocalOverlay.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

constexpr Field<std::string_view> kTitle{"title"};
constexpr Field<int> kWidth{"size", "width"};
constexpr Field<std::string_view> kMd5{"_localOnly", "preview", "md5"};
constexpr Field<Value> kAnything{"title"};

template <class F>
concept TakesTemporaries = requires(const F& field) {
  field.in(Table());
};

using FieldTest = sim::Simulated;

TEST_F(FieldTest, ReadsOnlyValuesOfItsType) {
  const struct {
    const char* document;
    std::optional<std::string_view> title;
    std::optional<int> width;
    std::optional<std::string_view> md5;
  } cases[] = {
      {"{}", {}, {}, {}},
      {"{title = \"\", size = {width = 4000}, _localOnly = {preview = {md5 = \"0f\"}}}", "", 4000,
       "0f"},
      {"{title = 7, size = {width = \"4000\"}, _localOnly = {preview = \"missing\"}}", {}, {}, {}},
      {"{title = {}, size = {width = 0.5}, _localOnly = true}", {}, {}, {}},
  };
  for (auto& [text, title, width, md5] : cases) {
    Table document = tableOf(text);
    EXPECT_EQ(kTitle.in(document), title) << text;
    EXPECT_EQ(kWidth.in(document), width) << text;
    EXPECT_EQ(kMd5.in(document), md5) << text;
  }
  EXPECT_FALSE(kAnything.in(Table()));
  static_assert(!TakesTemporaries<decltype(kTitle)>, "the text would go with its document");
}

TEST_F(FieldTest, WritesWhereItReads) {
  Table notes = tableOf("{preview = {revId = 1}}");
  Table overlay{{"_localOnly", notes}};
  kTitle.set(overlay, "Norway");
  kMd5.set(overlay, "0f");
  kWidth.remove(overlay);
  EXPECT_EQ(onOneLine(overlay),
            "{_localOnly = {preview = {md5 = \"0f\",revId = 1,},},size = {width = {_delete = "
            "true,},},title = \"Norway\",}");
  EXPECT_EQ(onOneLine(notes), "{preview = {revId = 1,},}");
  EXPECT_EQ(kMd5.path(), "_localOnly/preview/md5");

  // A table that is removed and then gets a field has this field alone.
  Table document = tableOf("{size = {width = 1, height = 2}}");
  constexpr FieldLocation kSize{"size"};
  kSize.remove(overlay);
  kWidth.set(overlay, 3);
  Table merged = LocalOverlay::mergeOverlay(document, overlay, LocalOverlay::Marks::apply);
  EXPECT_EQ(kWidth.in(merged), 3);
  EXPECT_TRUE(merged["size"].table()["height"].isAbsent());
}

}  // namespace
}  // namespace talvo
