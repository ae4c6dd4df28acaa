/*
 * Puts two files into the folder, one on each side of the limit of 24 hours, and checks which of
 * them outlasts the next call.
 */
#include "media/ForADay.h"

#include "testing/Simulated.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"

namespace talvo {
namespace {

struct ForADayTest : sim::Simulated {};

TEST_F(ForADayTest, WhatNobodyCameForIsRemoved) {
  // Sets the time after writing, because writing makes the file new again.
  auto putAt = [](const char* name, double hoursAgo) {
    const std::string path = folderForADay("Shared")[0].toText() + "/" + name;
    const std::string time = LkDate::formatDateTimeAsLocal(LkDate::timeNow() - hoursAgo * 3600);
    EXPECT_TRUE(LkFileUtils::replaceFile(path, "film").isData());
    EXPECT_TRUE(
        LkFileUtils::setFileAttributesAtPath(path, {.fileModificationDate = time}).isData());
    return path;
  };
  const std::string late = putAt("late.mov", 23), old = putAt("old.mov", 25);
  // This call removes old.mov; those within putAt ran before that file existed.
  ASSERT_TRUE(folderForADay("Shared").isData());
  EXPECT_TRUE(LkFileUtils::exists(late));
  EXPECT_FALSE(LkFileUtils::exists(old));
}

}  // namespace
}  // namespace talvo
