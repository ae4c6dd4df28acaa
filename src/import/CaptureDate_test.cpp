/*
 * Checks which source wins for the date of a photo, and which text results. The first test feeds
 * texts as cameras write them and expects the file's date where they are unusable. The second
 * leaves them out and goes through other sources, down to the unknown date.
 */
#include "import/CaptureDate.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

struct CaptureDateTest : sim::Simulated {};

TEST_F(CaptureDateTest, IsWhatTheCameraHasWritten) {
  const std::string file = "2012-05-02T10:07:06";  // in Zürich
  const struct {
    const char* written;
    std::string date;
  } cases[] = {
      {"2013:05:06 12:34:56", "2013-05-06T12:34:56"},
      {"2013.05.06 12:34:56", "2013-05-06T12:34:56"},
      {"2013:05:06 12:34:56.25+02:00", "2013-05-06T12:34:56.25+02:00"},
      {"2013:05:06 12:34:56   ", "2013-05-06T12:34:56"},
      {"2013:05:06 12:34:56/../..", "2013-05-06T12:34:56"},
      {"0000:00:00 00:00:00", file},
      {"    :  :     :  :  ", file},
      {"2013:05:06", file},
      {"2013:05:06 12-34-56", file},
      {"../../../x 12:34:56", file},
  };
  // The file's date, 357638826 seconds after 2001 began, is 08:07:06 UTC; Zurich's summer time
  // adds two hours, as `file` expects.
  device.timeZone().name = "Europe/Zurich";
  for (const auto& [written, date] : cases)
    EXPECT_EQ(
        CaptureDate::of({.filePath = "a.jpg"}, {{"{Exif}", Table{{"DateTimeOriginal", written}}},
                                                {"fileCreationDate", 357638826}}),
        date)
        << written;
}

TEST_F(CaptureDateTest, IsElseThatOfTheAssetOrTheFileOrUnknown) {
  const ImportItem asset{.assetUrl = "assets-library://asset/a.jpg"};
  EXPECT_EQ(CaptureDate::of(asset, {{"creationDate", 0.25}}), "2001-01-01T00:00:00.250");
  EXPECT_EQ(CaptureDate::of(asset, {}), "0000-00-00T00:00:00");
  // The analysis is empty, so the time of the shot counts: 60 seconds make 00:01:00.
  const ImportItem shot{.inAppCameraTime = 60};
  EXPECT_EQ(CaptureDate::of(shot, {}), "2001-01-01T00:01:00");
}

}  // namespace
}  // namespace talvo
