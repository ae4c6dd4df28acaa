/*
 * Checks the numbering of media types in both directions, then the ranges of subtypes. The range
 * test runs first with the platform as the fixture sets it up and then with one that has
 * isMaelstra set, so the order of its steps matters.
 */
#include "transfers/HxZuContentTypes.h"

#include "platform/HxPlatformInfo.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace HxZuContentTypes;

struct HxZuContentTypesTest : sim::Simulated {
  static std::string rangeOf(std::optional<std::string_view> subtype) {
    std::string range;
    std::string error = errorOf([&] {
      auto [lowest, highest] = getContentTypeNumberRangeForSubType(subtype);
      range = std::to_string(lowest) + "-" + std::to_string(highest);
    });
    // The range stays empty only if the call raised an error, so one string can stand for either
    // result.
    return range.empty() ? error : range;
  }
};

TEST_F(HxZuContentTypesTest, NumberMediaTypes) {
  // The blank before the ";" stays part of the type, so the third case misses "image/jpeg" and
  // gets the wildcard's 1000.
  for (auto [type, number] : {std::pair{"image/jpeg", 1001},
                              {"image/jpeg;quality=9", 1001},
                              {"image/jpeg ;quality=9", 1000},
                              {"image/foobar", 1000},
                              {"application/octet-stream", 1003},
                              {"video/quicktime", 2002},
                              {"video/foobar", 2000}})
    EXPECT_EQ(getContentTypeNumberForContentType(type), number) << type;
  for (const char* type : {"text/plain", "application/json", "image/", "image", ""})
    EXPECT_EQ(getContentTypeNumberForContentType(type), std::nullopt) << type;
  EXPECT_EQ(getContentTypeNumberForContentType(std::nullopt), std::nullopt);

  EXPECT_EQ(contentTypeForContentTypeNumber(1001), "image/jpeg");
  EXPECT_EQ(contentTypeForContentTypeNumber(1001, true), std::nullopt);
  EXPECT_EQ(contentTypeForContentTypeNumber(2000, true), "video/*");
  // This number lies within the range of images, but no entry has it.
  EXPECT_EQ(contentTypeForContentTypeNumber(1999), std::nullopt);
}

TEST_F(HxZuContentTypesTest, GiveTheRangesOfSubtypes) {
  EXPECT_EQ(rangeOf("video"), "2000-2999");
  EXPECT_EQ(rangeOf(std::nullopt), "1000-1999");
  EXPECT_EQ(rangeOf("jpeg"), "1000-1999");
  EXPECT_EQ(rangeOf("png"), "Unknown subtype: png");
  auto maelstra = std::make_shared<HxPlatformInfo>();
  maelstra->isMaelstra = true;
  // The platform is read anew on each call, so the same subtypes now give narrow ranges.
  device.process().provide<HxPlatformInfo>(maelstra);
  EXPECT_EQ(rangeOf("jpeg"), "1001-1001");
  EXPECT_EQ(rangeOf("png"), "1002-1002");
}

}  // namespace
}  // namespace talvo
