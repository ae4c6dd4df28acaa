/*
 * Checks on a simulated clock that a temporary folder outlives the next day but not the one after.
 */
#include "media/TemporaryFolder.h"

#include "testing/Simulated.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

struct TemporaryFolderTest : sim::Simulated {};

TEST_F(TemporaryFolderTest, WhatNobodyCameForIsRemoved) {
  auto put = [](const char* name) {
    const std::string path = temporaryFolder("Shared")[0].toText() + "/" + name;
    EXPECT_TRUE(LkFileUtils::replaceFile(path, "film").isData());
    // The file may be a copy of an old one.
    EXPECT_TRUE(
        LkFileUtils::setFileAttributesAtPath(path, {.fileModificationDate = "2003-03-08T00:30:00"})
            .isData());
    return path;
  };
  const std::string old = put("old.mov");
  world.runFor(25 * 3600);
  const std::string late = put("late.mov");
  world.runFor(23 * 3600);
  // The two waits add up to 48 hours, so this call falls exactly two day numbers after the first.
  // The late file is from yesterday or today, at whatever hour the test starts.
  ASSERT_TRUE(temporaryFolder("Shared").isData());
  EXPECT_TRUE(LkFileUtils::exists(late));
  EXPECT_FALSE(LkFileUtils::exists(LkPathUtils::parent(old)));
}

}  // namespace
}  // namespace talvo
