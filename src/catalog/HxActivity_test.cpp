/*
 * Checks how events are folded into feed items, both through `rollUpActivity` and through single
 * grouping functions. Events are written as short codes, and `shown` turns the resulting items
 * back into text, so that order, users and photos are compared at once.
 */
#include "catalog/HxActivity.h"

#include "core/Format.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct HxActivityTest : sim::Simulated {
  /// Returns a list of events, an hour apart, latest first. Each is given as "TYPE USER PHOTO".
  static Table eventsOf(std::initializer_list<const char*> events) {
    Table list;
    int hour = 23;
    // The first twelve events, from 23:00 down to 12:00, fall on 2 January and the next ones on 1
    // January. Each code needs one character for type, user and photo, at positions 0, 2 and 4.
    for (std::string_view event : events) {
      const bool isComment = event[0] == 'c';
      const std::string date = formatText("2013-01-0%dT%02d:00:00Z", hour < 12 ? 1 : 2, hour);
      hour--;
      Table record{{"type", event[0] == 'n'   ? "new asset"
                            : event[0] == 'f' ? "new favorite"
                            : isComment       ? "new comment"
                                              : "new asset in album"},
                   {"date", date},
                   {"bookmark", date},
                   {"users", Table::list({Table{{"id", event.substr(2, 1)}}})},
                   {"photos", Table::list({event.substr(4, 1)})}};
      if (isComment) record.set("comment", Table{{"id", date}});
      list.append(record);
    }
    return list;
  }
  // Cuts the day out of the text, so that results don't depend on the time zone of the device.
  static std::string dayOf(const std::string& date) { return date.substr(0, 10); }
  static Table rollUp(std::initializer_list<const char*> events) {
    return HxActivity::rollUpActivity(eventsOf(events), &dayOf);
  }
  static std::string shown(const Table& items) {
    std::string text;
    for (const Value& item : items.items()) {
      text += item.table()["type"].toText() + ":";
      for (const Value& user : item.table()["users"].table().items())
        text += user.table()["id"].toText();
      text += " ";
      for (const Value& photo : item.table()["photos"].table().items()) text += photo.toText();
      text += ", ";
    }
    return text;
  }
};

TEST_F(HxActivityTest, GivesTheLargerGroupThePlace) {
  // The like of photo 1 by C fits two groups: C's four likes score 41, the three likes of photo 1
  // score 31. C's group claims it, yet the other item still lists C, because items show their
  // whole group.
  EXPECT_EQ(shown(rollUp(
                {"n A 1", "f A 1", "f B 1", "c B 1", "f C 1", "n A 2", "f C 2", "f C 3", "f C 4"})),
            "new asset:A 12, new favorite:ABC 1, new comment:B 1, new favorite:C 1234, ");
  EXPECT_EQ(shown(rollUp({})), "");
  Table once = rollUp({"f A 1"});
  EXPECT_EQ(once[1].table()["id"].text().size(), 32);
  EXPECT_EQ(once[1].table()["id"], rollUp({"f A 1"})[1].table()["id"]);
}

TEST_F(HxActivityTest, TellsWhatEachWayOfFoldingMakes) {
  const Table events = eventsOf({"f D 1", "f B 1", "f C 1", "a A 1", "f E 2", "f B 2"});
  auto told = [](const Table& items) {
    std::string text;
    for (const Value& item : items.items())
      text += formatText("%s at %s, ", item.table()["fit"], onOneLine(item.table()["usedIndices"]));
    return text;
  };
  const Table byPhoto = HxActivity::rollUpFavoritesByPhotoId(events, {}, &dayOf);
  EXPECT_EQ(shown(byPhoto), "new favorite:BCD 1, new favorite:BE 2, ");
  // Three likes score 10 * 3 + 1 = 31, two score 21.
  EXPECT_EQ(told(byPhoto), "31 at {true,true,true,}, 21 at {[5] = true,[6] = true,}, ");
  EXPECT_EQ(byPhoto[1].table()["rollupAlgorithm"], "new favorite by byPhotoId");
  // The groups of D, C and E consist only of used positions. B's likes at 2 and 6 are unused.
  EXPECT_EQ(shown(HxActivity::rollUpFavoritesByUserId(events, {1, 3, 5}, &dayOf)),
            "new favorite:B 12, ");
  // No grouping given here takes album events, so A's passes through unchanged.
  EXPECT_EQ(
      shown(HxActivity::rollUpActivity(events, &dayOf, {&HxActivity::rollUpFavoritesByUserId})),
      "new favorite:D 1, new favorite:B 12, new favorite:C 1, new asset in album:A 1, "
      "new favorite:E 2, ");
}

}  // namespace
}  // namespace talvo
