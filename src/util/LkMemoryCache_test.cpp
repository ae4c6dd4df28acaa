#include "util/LkMemoryCache.h"

#include "core/Call.h"
#include "core/PlainValues.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct Image final : Closeable {
  std::string_view className() const noexcept override { return "Image"; }
};

struct LkMemoryCacheTest : sim::Simulated {
  LkMemoryCache cache{3};
  void TearDown() override {
    cache.flush();
    Simulated::TearDown();
  }

  void addAll(std::initializer_list<const char*> keys) {
    for (const char* key : keys) cache.add(key, Table{{"name", key}});
  }
  /// Returns the keys that are found. Each search makes the value the most recently used one.
  std::string found(std::initializer_list<const char*> keys) {
    std::string result;
    for (const char* key : keys)
      if (Value value = cache.getData(key); !value.isAbsent())
        result += std::string(value.table()["name"].text()) + " ";
    return result;
  }
};

TEST_F(LkMemoryCacheTest, KeepsWhatWasUsedLast) {
  addAll({"foo", "bar", "baz", "bleen"});
  EXPECT_EQ(cache.count(), 3);
  EXPECT_EQ(found({"foo", "bar", "baz", "bleen"}), "bar baz bleen ");
  cache.adjustMaximumEntries(5);
  addAll({"bang", "boom"});
  EXPECT_EQ(cache.count(), 5);
  EXPECT_EQ(found({"bang", "boom", "bar", "baz", "bleen"}), "bang boom bar baz bleen ");
  cache.adjustMaximumEntries(3);
  EXPECT_EQ(found({"foo", "bar", "baz", "bleen", "bang", "boom"}), "bar baz bleen ");
  EXPECT_THROW(cache.adjustMaximumEntries(2), Error);
}

TEST_F(LkMemoryCacheTest, FindsWhatSomebodyElseHolds) {
  Table held{{"name", "a"}};
  cache.add("a", held);
  auto image = make<Image>();
  cache.add("image", image);
  cache.add("text", "bar");
  addAll({"b", "c", "d"});
  EXPECT_EQ(cache.getData("a"), Value(held));
  EXPECT_EQ(cache.getData("image"), Value(image));
  EXPECT_EQ(cache.getData("text"), Value("bar"));
  EXPECT_EQ(cache.count(), 3);
  EXPECT_EQ(found({"b", "c", "d"}), "");
}

TEST_F(LkMemoryCacheTest, ForgetsWhatIsClosedRemovedOrFlushed) {
  auto first = make<Image>();
  auto second = make<Image>();
  first->addCloseTarget(second);
  cache.add("first", first);
  cache.add("second", second);
  first->close();
  EXPECT_EQ(cache.count(), 2);
  EXPECT_TRUE(cache.getData("first").isAbsent());
  EXPECT_EQ(cache.count(), 1);
  EXPECT_TRUE(cache.getData("second").isAbsent());
  EXPECT_EQ(cache.count(), 0);

  addAll({"a", "a", "b", "c"});
  cache.remove("c");
  cache.remove("a");
  cache.remove("never added");
  EXPECT_EQ(cache.count(), 1);
  EXPECT_EQ(found({"a", "b", "c"}), "b ");
  cache.add("text", "bar");
  cache.flush();
  EXPECT_EQ(cache.count(), 0);
  EXPECT_TRUE(cache.getData("text").isAbsent());
}

TEST_F(LkMemoryCacheTest, CanBeLimitedInBytes) {
  LkMemoryCache pictures(100, 1000);
  auto add = [&](const char* key, size_t size) {
    pictures.add(key, make<LkImage>(size / 4, 1, std::string(size, '\0')));
  };
  for (const char* key : {"a", "b", "c", "d", "e"}) add(key, 240);
  EXPECT_EQ(pictures.count(), 4);
  add("e", 280);
  EXPECT_EQ(pictures.bytes(), 1000);
  pictures.add("f", make<DataBlob>(std::string("1")));
  EXPECT_EQ(pictures.count(), 4) << "b has gone";
  add("f", 5000);
  EXPECT_EQ(pictures.count(), 3) << "it keeps three, whatever they weigh";
  pictures.remove("f");
  EXPECT_EQ(pictures.bytes(), 520);
}

TEST_F(LkMemoryCacheTest, RefusesOtherValues) {
  for (const Value& value : {Value(), Value(7), Value(false), Value(Function([] {}))})
    EXPECT_THROW(cache.add("a", value), Error);
  EXPECT_TRUE(cache.getData("a").isAbsent());
}

}  // namespace
}  // namespace talvo
