#include "bridge/DeltaCodec.h"

#include <gmock/gmock.h>

#include <deque>
#include <random>
#include <set>

#include "core/LkTableUtils.h"
#include "core/PlainValues.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

constexpr int kPhotos = 3000;

class DeltaCodecTest : public sim::Simulated {
 protected:
  static Table photo(int id) { return {{"id", "photo " + std::to_string(id)}, {"ratio", 1.5}}; }
  static Table grid(const std::vector<int>& ids) {
    Table photos;
    for (int id : ids) photos.append(photo(id));
    return {{"photos", photos}, {"count", photos.length()}};
  }
  static std::vector<int> numbers(int count) {
    std::vector<int> ids;
    for (int id = 0; id < count; id++) ids.push_back(id);
    return ids;
  }
};

TEST_F(DeltaCodecTest, SendsOnlyWhatIsNew) {
  const std::vector<int> before = numbers(kPhotos);
  auto with = [&](auto change) {
    std::vector<int> ids = before;
    change(ids);
    return ids;
  };
  using Ids = std::vector<int>;
  const struct {
    const char* what;
    Ids now;
    int sentAtMost;
  } kCases[] = {
      {"nothing", before, 0},
      {"one more", with([](Ids& ids) { ids.insert(ids.begin() + 1700, -1); }), 1},
      {"a thousand more at the beginning",
       with([](Ids& ids) { ids.insert(ids.begin(), 1000, -1); }), 1000},
      {"others here and there", with([](Ids& ids) {
         for (size_t i = 0; i < ids.size(); i += 100) ids[i] = -1;
       }),
       30},
      {"some have gone", with([](Ids& ids) { ids.erase(ids.begin() + 5, ids.begin() + 900); }), 0},
      {"one has moved",
       with([](Ids& ids) { std::rotate(ids.begin(), ids.begin() + 1, ids.end()); }), 1},
      {"another order", with([](Ids& ids) { std::ranges::reverse(ids); }), kPhotos},
      {"hardly any left", Ids{7, 8}, 2},
      {"other photos", Ids(2000, -1), 2000},
  };
  for (const auto& [what, now, sentAtMost] : kCases) {
    DeltaCodec models, screens;
    auto travel = [&](const Table& value) {
      return screens.decode(PlainValues(models.encode(Value(value))).values())[0].table();
    };
    const Table old = travel(grid(before)), received = travel(grid(now));
    EXPECT_TRUE(LkTableUtils::deepEquals(received, grid(now))) << what;
    // The unchanged records are the same tables as before, not copies.
    std::set<const void*> known;
    for (const Value& photo : old["photos"].table().items()) known.insert(photo.identity());
    const Table photos = received["photos"].table();
    EXPECT_LE(std::ranges::count_if(photos.items(),
                                    [&](auto& photo) { return !known.contains(photo.identity()); }),
              sentAtMost)
        << what;
  }
}

TEST_F(DeltaCodecTest, LeavesAListAloneThatSomebodyStillHas) {
  std::mt19937 random(1);
  DeltaCodec models, screens;
  std::vector<int> ids = numbers(kPhotos);
  std::deque<std::pair<Table, std::vector<int>>> held;
  for (int round = 0; round < 60; round++) {
    for (size_t changes = random() % 4; changes > 0; changes--) {
      const auto place = ids.begin() + static_cast<ptrdiff_t>(random() % ids.size());
      if (random() % 2 == 0) {
        ids.insert(place, kPhotos + round);
      } else {
        ids.erase(place);
      }
    }
    // A short list is sent in full.
    const std::vector<int> now = round % 20 == 19 ? numbers(10) : ids;
    held.emplace_back(
        screens.decode(PlainValues(models.encode(Value(grid(now)))).values())[0].table(), now);
    for (auto& [value, shown] : held)
      ASSERT_TRUE(LkTableUtils::deepEquals(value, grid(shown))) << round;
    while (held.size() > random() % 4 + 1) held.pop_front();
  }
}

TEST_F(DeltaCodecTest, NeverPutsAListTogetherOfOthers) {
  DeltaCodec models, screens;
  screens.decode(models.encode(Value(grid(numbers(kPhotos)))));
  (void)models.encode(Value(grid(numbers(kPhotos + 1))));  // is lost
  const Values sent = models.encode(Value(grid(numbers(kPhotos + 2))));
  EXPECT_THROW(screens.decode(sent), Error);
}

}  // namespace
}  // namespace talvo
