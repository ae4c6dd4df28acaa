/*
 * Checks that a key reaches a separate field in each object, that keys with equal names don't
 * share a field, and that a field is destroyed with its object.
 */
#include "extras/LkPrivateKeys.h"

#include "core/Table.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace LkPrivateKeys;

struct Album final : Closeable {
  std::string_view className() const noexcept override { return "Album"; }
};

struct LkPrivateKeysTest : sim::Simulated {};

TEST_F(LkPrivateKeysTest, KeepFieldsInObjectsOfOthers) {
  const auto page = makePrivateKey("Grid.page"), other = makePrivateKey("Grid.page");
  EXPECT_EQ(page->toText(), "< Private: Grid.page >");
  EXPECT_TRUE(isPrivateKey(page));
  for (const Value& value : {Value(), Value(true), Value("Grid.page"), Value(Table())})
    EXPECT_FALSE(isPrivateKey(value));

  auto album = make<Album>(), second = make<Album>();
  Value& seen = page->in(*album);
  EXPECT_TRUE(seen.isAbsent());
  other->in(*album) = "other";
  // `seen` must still refer to the field after another key has added its own to the same object.
  seen = 3;
  page->in(*second) = 4;
  EXPECT_EQ(page->in(*album), 3);
  EXPECT_EQ(other->in(*album), "other");
}

TEST_F(LkPrivateKeysTest, FieldsGoWithTheirObject) {
  const auto cover = makePrivateKey("Grid.cover");
  auto album = make<Album>(), photo = make<Album>();
  cover->in(*album) = photo;
  // Closing leaves the field in place: `photo` is still held by the variable and by the field, so
  // it has 2 references.
  album->close();
  EXPECT_EQ(photo->references(), 2);
  for (int i = 0; i < 3; i++) {  // where the one before may have been
    album = nullptr;
    EXPECT_EQ(photo->references(), 1);
    album = make<Album>();
    EXPECT_TRUE(cover->in(*album).isAbsent());
  }
}

}  // namespace
}  // namespace talvo
