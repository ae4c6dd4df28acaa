/*
 * Builds a small tree on a simulated disk and checks which paths come out, in which order, and
 * what is reported when the disk fails. `walk` runs an enumerator to its end with either `next` or
 * `nextFile`, and collects the reasons for unread folders in `failures`.
 */
#include "util/LkDirectoryEnumerator.h"

#include "testing/Simulated.h"
#include "util/LkRecursiveFilesIterator.h"

namespace talvo {
namespace {

using testing::ElementsAre;

struct LkDirectoryEnumeratorTest : sim::Simulated {
  sim::Disk& disk = device.disk();
  std::string folder = disk.root() + "/photos";

  LkDirectoryEnumeratorTest() {
    // The empty path stands for the folder itself and comes first, because the others lie inside
    // it.
    for (auto path : {"", "/bar", "/bar/baz", "/directory.with.dots.in.name", "/.thumbnails"})
      disk.makeFolder(folder + path);
    for (auto path : {"/File With Spaces.txt", "/noextensionfile", "/bar/baz/one.jpg",
                      "/directory.with.dots.in.name/two.jpg", "/.thumbnails/small.jpg"})
      disk.openToAppend(folder + path);
  }
  /// Returns the paths relative to the folder.
  std::vector<std::string> walk(LkDirectoryEnumerator walk,
                                std::optional<std::string> (LkDirectoryEnumerator::*step)()) {
    std::vector<std::string> paths;
    while (auto path = (walk.*step)()) paths.push_back(path->substr(folder.size() + 1));
    // This must follow the loop, because folders are read, and can fail, while it runs.
    for (const auto& failure : walk.failures()) failures.push_back(failure.reason);
    return paths;
  }
  std::vector<std::string> failures;
};

TEST_F(LkDirectoryEnumeratorTest, WalksTheWholeTree) {
  // Names are compared byte by byte, so a dot comes before capitals, and capitals before small
  // letters.
  EXPECT_THAT(walk(LkDirectoryEnumerator(folder), &LkDirectoryEnumerator::nextFile),
              ElementsAre(".thumbnails/small.jpg", "File With Spaces.txt", "bar/baz/one.jpg",
                          "directory.with.dots.in.name/two.jpg", "noextensionfile"));
  EXPECT_THAT(walk(LkDirectoryEnumerator(folder, true), &LkDirectoryEnumerator::next),
              ElementsAre("File With Spaces.txt", "bar", "bar/baz", "bar/baz/one.jpg",
                          "directory.with.dots.in.name", "directory.with.dots.in.name/two.jpg",
                          "noextensionfile"));
  EXPECT_THAT(failures, ElementsAre());
}

TEST_F(LkDirectoryEnumeratorTest, GivesTheFilesToALoop) {
  LkRecursiveFilesIterator files(folder, true);
  std::vector<std::string> paths;
  for (const std::string& path : files) paths.push_back(path.substr(folder.size() + 1));
  EXPECT_THAT(paths, ElementsAre("File With Spaces.txt", "bar/baz/one.jpg",
                                 "directory.with.dots.in.name/two.jpg", "noextensionfile"));
  // The first loop has used up the iterator, so a second one gets nothing.
  for (const std::string& path : files) ADD_FAILURE() << path << " comes twice";
}

TEST_F(LkDirectoryEnumeratorTest, TellsWhatItCannotRead) {
  // The first access lists the folder itself and works. The second lists "bar" and fails, so
  // one.jpg is missing, and the third works again. If hidden folders weren't skipped, the fault
  // would hit ".thumbnails" instead.
  disk.faults = {.worksFor = 1, .failsFor = 1};
  EXPECT_THAT(walk(LkDirectoryEnumerator(folder, true), &LkDirectoryEnumerator::nextFile),
              ElementsAre("File With Spaces.txt", "directory.with.dots.in.name/two.jpg",
                          "noextensionfile"));
  EXPECT_THAT(failures, ElementsAre("Can't read " + folder + "/bar: the disk reports a fault"));
}

}  // namespace
}  // namespace talvo
