/*
 * Checks that correcting capture dates moves a whole track by one offset, that a correction can be
 * tried again after a disk failure, and that the date a photo first had is kept. The tests add
 * photos through the fixture, correct them and read the stored fields back. Faults of the
 * simulated disk make the correction fail at different points.
 */
#include "catalog/ZuCatDateCorrection.h"

#include "catalog/CatalogFixture.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "testing/ErrorOf.h"

namespace talvo {
namespace {

struct ZuCatDateCorrectionTest : CatalogFixture {
  Catalog& library() { return *catalog; }
  Value of(const std::string& photo, const char* field) {
    return dataOf(ZuCatPhotoInfo::photoInfoP(library(), photo)).table()[field];
  }
};

TEST_F(ZuCatDateCorrectionTest, MovesTracksAsTheClockMoves) {
  device.timeZone().name = "America/New_York";
  // Summer time begins between the two dates.
  const std::string first = addPhoto("2012-03-03T09:12:34");
  // The offset is 49 days less 37 minutes 49 seconds, counted on the clock's face: 10:00:00.25 on
  // 12 March becomes 09:22:11.25 on 30 April. The fraction and the zone stay, and the start of
  // summer time adds no hour.
  const std::string zoned = addPhoto("2012-03-12T10:00:00.25+01:00");
  const std::string dateless = addPhoto("", {{"captureDate", "yesterday"}});
  dataOf(ZuCatDateCorrection::correctCaptureDateForTrackP(
      library(), Table::list({first, zoned, dateless}), "2012-03-03T09:12:34",
      "2012-04-21T08:34:45"));
  EXPECT_EQ(of(first, "captureDate"), "2012-04-21T08:34:45");
  EXPECT_EQ(of(zoned, "captureDate"), "2012-04-30T09:22:11.25+01:00");
  EXPECT_EQ(of(dateless, "captureDate"), "yesterday");

  // No offset can be counted from such a date, so a photo that has the same one gets the new date
  // itself.
  for (const char* unreadable : {"0000-00-00T00:00:00", "2013-00-00T00:00:00"}) {
    const std::string photo = addPhoto(unreadable);
    dataOf(ZuCatDateCorrection::correctCaptureDateForTrackP(library(), Table::list({photo}),
                                                            unreadable, "2012-04-21T08:34:45"));
    EXPECT_EQ(of(photo, "captureDate"), "2012-04-21T08:34:45");
  }
}

TEST_F(ZuCatDateCorrectionTest, MovesNoPhotoTwiceForWhoTriesAgain) {
  constexpr int kPhotos = 1200;
  Table photos;
  for (int i = 0; i < kPhotos; i++) photos.append(addPhoto("2012-03-03T09:00:00"));
  auto moveP = [&] {
    return ZuCatDateCorrection::correctCaptureDateForTrackP(
        library(), photos, "2012-03-03T09:00:00", "2012-03-03T10:00:00");
  };
  bool isMoved = false;
  // The disk works a little longer in each round, by single steps up to 8, then 10, 12, 14, until
  // the move succeeds. DISTINCT gives a single row only if all photos agree, so a half-finished
  // move would show.
  for (uint64_t steps = 0; !isMoved; steps += 1 + steps / 8) {
    world.runFor(1);
    device.disk().faults = {.worksFor = steps};
    isMoved = outcomeOf(moveP()) == "data, true";
    device.disk().faults = {};
    ASSERT_EQ(rowsOf("SELECT DISTINCT captureDate FROM coreInfo"),
              isMoved ? "2012-03-03T10:00:00" : "2012-03-03T09:00:00")
        << steps;
  }
}

TEST_F(ZuCatDateCorrectionTest, KeepsTheFirstDate) {
  const std::string photo = addPhoto("2012-05-02T08:07:06");
  for (const char* date : {"2012-05-02T09:07:06", "2012-05-02T10:07:06"}) {
    dataOf(ZuCatDateCorrection::correctCaptureDateP(library(), Table::list({photo}), date));
    EXPECT_EQ(of(photo, "captureDate"), date);
    EXPECT_EQ(of(photo, "originalCaptureDate"), "2012-05-02T08:07:06");
  }
  // A day without a time is refused too, and a refused date leaves the last good one in place.
  for (const char* date : {"2012-05-02", "2012-13-45T08:07:06", "../../../x"})
    EXPECT_THAT(
        outcomeOf(ZuCatDateCorrection::correctCaptureDateP(library(), Table::list({photo}), date)),
        testing::EndsWith("the date can't be read"));
  EXPECT_EQ(of(photo, "captureDate"), "2012-05-02T10:07:06");
  // The promise is dropped, so an empty date must raise its error in the call itself.
  EXPECT_NE(errorOf([&] {
              ZuCatDateCorrection::correctCaptureDateP(library(), Table::list({photo}), "");
            }),
            "");
}

}  // namespace
}  // namespace talvo
