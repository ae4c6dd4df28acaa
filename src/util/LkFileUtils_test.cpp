#include "util/LkFileUtils.h"

#include <filesystem>
#include <thread>

#include "platform/linux/LinuxThreads.h"
#include "testing/Simulated.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

using namespace LkFileUtils;

struct LkFileUtilsTest : sim::Simulated {
  sim::Disk& disk = device.disk();
  std::string folder = disk.root() + "/photos";

  LkFileUtilsTest() { EXPECT_TRUE(mkdir(folder).isData()); }

  std::string at(std::string_view name) const { return LkPathUtils::child(folder, name); }
  std::string write(std::string_view name, std::string_view text) {
    Outcome path = saveToUniquelyNamedFile(text, at(name));
    EXPECT_TRUE(path.isData()) << path.toText();
    return std::string(path[0].text());
  }
  /// Returns the names of all files in a folder, including hidden ones, with their contents.
  std::map<std::string, std::string> contents(const std::string& path) {
    std::map<std::string, std::string> result;
    for (auto& entry : disk.list(path))
      result[entry.name] = entry.kind == Files::Entry::Kind::file
                               ? std::string(readFile(path + "/" + entry.name)[0].text())
                               : "(folder)";
    return result;
  }
  std::map<std::string, std::string> contents() { return contents(folder); }
};

using Contents = std::map<std::string, std::string>;

TEST(LkFileUtilsTexts, FindTheExtension) {
  const std::set<std::string, std::less<>> photos{"jpg", "jpeg"};
  const struct {
    const char* path;
    const char* extension;
  } cases[] = {
      {"Foo/Baz.JPG", "jpg"}, {"filename.2010.03.07.jpg.txt", "txt"},
      {"clip.mp4", "mp4"},    {"foo.bar/filename.jpg", "jpg"},
      {"Foo/Baz", ""},        {"foo.bar/filename", ""},
      {"Foo/Baz.", ""},       {"filename.jpgfoo", "jpgfoo"},
  };
  for (auto& [path, extension] : cases) {
    EXPECT_TRUE(pathHasExtension(path, extension)) << path;
    EXPECT_EQ(pathHasExtension(path, "jpg"), extension == std::string_view("jpg")) << path;
    EXPECT_EQ(pathHasExtension(path, photos), extension == std::string_view("jpg")) << path;
  }
}

TEST(LkFileUtilsTexts, SplitFolderAndFile) {
  const struct {
    std::string_view path, folder, trimmed, file;
  } cases[] = {{"/Foo/Baz/Bax", "/Foo/Baz/", "/Foo/Baz", "Bax"},
               {"NoFolder", "", "", "NoFolder"},
               {"NoFile/", "NoFile/", "NoFile", ""},
               {"/", "/", "", ""},
               {"", "", "", ""}};
  for (auto& [path, folder, trimmed, file] : cases) {
    EXPECT_EQ(splitFolderAndFile(path), std::pair(folder, file));
    EXPECT_EQ(splitFolderAndFile(path, true), std::pair(trimmed, file));
  }
}

TEST_F(LkFileUtilsTest, NeverWritesOverAFile) {
  std::string photo = write("a.jpg", "Norway");
  EXPECT_EQ(photo, at("a.jpg"));
  EXPECT_EQ(write("a.jpg", "Sweden"), at("a-2.jpg"));
  EXPECT_EQ(copyToUniquelyNamedFile(photo, photo)[0], at("a-3.jpg"));
  EXPECT_EQ(moveToUniquelyNamedFile(photo, photo)[0], at("a-4.jpg"));
  EXPECT_EQ(contents(),
            (Contents{{"a-2.jpg", "Sweden"}, {"a-3.jpg", "Norway"}, {"a-4.jpg", "Norway"}}));

  EXPECT_EQ(moveToUniquelyNamedFile(photo, at("b.jpg")).message(),
            "Can't move " + photo + ": it doesn't exist");
  for (auto operation : {copy, move})
    EXPECT_EQ(operation(at("a-2.jpg"), at("a-3.jpg")).message(),
              "Can't write " + at("a-3.jpg") + ": the name is taken");
  EXPECT_TRUE(move(at("a-2.jpg"), at("b.jpg")).isData());
  EXPECT_EQ(contents().size(), 3U);
  EXPECT_EQ(contents()["b.jpg"], "Sweden");
}

TEST_F(LkFileUtilsTest, FindsAFreeNameAmongMany) {
  for (int i = 0; i < 100; i++) disk.makeFolder(getUniqueFileName(at("image.jpg")));
  EXPECT_EQ(contents().size(), 100U);
  EXPECT_EQ(getUniqueFileName(at("image.jpg")), at("image-101.jpg"));
  disk.makeFolder(at(".hidden"));
  EXPECT_EQ(getUniqueFileName(at(".hidden")), at(".hidden-2"));
}

TEST_F(LkFileUtilsTest, ShortensNamesThatAreTooLong) {
  std::string stem;
  for (int i = 0; i < 90; i++) stem += "ö";
  stem += std::string(90, 'x');  // 270 bytes
  const std::string first = stem.substr(0, 251) + ".jpg";
  EXPECT_EQ(write(stem + ".jpg", "one"), at(first));
  EXPECT_EQ(write(stem + ".jpg", "two"), at(stem.substr(0, 249) + "-2.jpg"));
  EXPECT_EQ(write(first, "three"), at(stem.substr(0, 249) + "-3.jpg"));
  // A character that doesn't fit must be removed completely.
  std::string photos;
  for (int i = 0; i < 130; i++) photos += "ö";
  EXPECT_EQ(write(photos + ".jpg", ""), at(photos.substr(0, 250) + ".jpg"));
  std::string noExtension = "." + std::string(300, 'x');
  EXPECT_EQ(write(noExtension, ""), at(noExtension.substr(0, 255)));

  EXPECT_TRUE(replaceFile(at(first), "four").isData());
  EXPECT_TRUE(moveToTrash(at(first)).isData());
  std::string trash = disk.trash(folder).value();
  EXPECT_EQ(contents(trash + "/files"), (Contents{{stem.substr(0, 241) + ".jpg", "four"}}));
  Target rendered(Table{{"folder", folder},
                        {"filename", stem + ".jpg"},
                        {"collisionBehavior", "GenerateUniqueName"}});
  auto render = [&](const std::string& path) { return replaceFile(path, "five"); };
  EXPECT_TRUE(doForAuthorizedPath(rendered, render).isData());
  EXPECT_EQ(contents()[first], "five");
  EXPECT_EQ(copy(at(first), at(stem)).message(),
            "Can't write " + at(stem) + ": the name is too long");
}

TEST_F(LkFileUtilsTest, WritesOnlyUnderNames) {
  std::string photo = write("a.jpg/", "Norway");
  EXPECT_EQ(photo, at("a.jpg"));
  EXPECT_EQ(write("a.jpg//", "Sweden"), at("a-2.jpg"));
  using namespace std::string_literals;
  for (auto& name : {"b\0.jpg"s, ".."s, "."s, "b\0/c.jpg"s}) {
    std::string path = at(name);
    for (auto& refused : {saveToUniquelyNamedFile("", path), moveToUniquelyNamedFile(photo, path),
                          copy(photo, path), addUniqueName(photo, path)})
      EXPECT_TRUE(refused.isError()) << path;
  }
  EXPECT_EQ(exists(at("a.jpg\0"s)), std::nullopt);
}

TEST_F(LkFileUtilsTest, GivesAFileASecondName) {
  std::string photo = write("a.jpg", std::string(5000, 'x'));
  for (bool hasNoLinks : {false, true}) {
    disk.faults = {.hasNoLinks = hasNoLinks, .room = hasNoLinks ? 6000U : 0U};
    Outcome second = addUniqueName(photo, photo);
    ASSERT_EQ(second[0], at("a-2.jpg"));
    disk.faults = {};
    EXPECT_TRUE(replaceFile(photo, "edited").isData());
    EXPECT_TRUE(remove(photo).isData());
    EXPECT_TRUE(move(at("a-2.jpg"), photo).isData());
    EXPECT_EQ(contents(), (Contents{{"a.jpg", std::string(5000, 'x')}}));
  }
}

TEST_F(LkFileUtilsTest, TakesNothingForLostThatIsOutOfReach) {
  std::string photo = write("a.jpg", "");
  disk.faults = {.worksFor = 0};
  EXPECT_THROW(exists(photo), DiskError);
  EXPECT_THROW(fileAttributesAtPath(photo), DiskError);
  disk.faults = {};
  EXPECT_EQ(exists(photo), "file");
}

TEST_F(LkFileUtilsTest, SharesNamesOutAmongThreads) {
  SystemClock clock;
  Process process({.clock = clock, .print = [](std::string_view) {}});
  process.provide<Files>(std::make_shared<LinuxFiles>(folder + "/trash"));
  std::vector<std::thread> threads;
  for (std::string name : {"Ann", "Ben", "Cem"})
    threads.emplace_back([&process, this, name] {
      Universe own(process, name);
      Universe::Entered entered(own);
      for (int i = 0; i < 30; i++) {
        std::string photo = name + std::to_string(i);
        Outcome saved = saveToUniquelyNamedFile(photo, at("a.jpg"));
        if (i % 3 == 0) saved = moveToUniquelyNamedFile(saved.message(), at("a.jpg"));
        EXPECT_TRUE(saved.isData());
      }
    });
  for (auto& thread : threads) thread.join();
  std::set<std::string> photos;
  for (auto& [name, photo] : contents()) photos.insert(photo);
  EXPECT_EQ(photos.size(), 90U);
}

TEST_F(LkFileUtilsTest, MakesAndDeletesFolders) {
  EXPECT_TRUE(mkdir(at("2021/May/3")).isData());
  EXPECT_TRUE(mkdir(at("2021/May/3")).isData());
  EXPECT_EQ(exists(at("2021/May")), "directory");
  write("note", "");
  EXPECT_EQ(exists(at("note")), "file");
  EXPECT_EQ(exists(at("note/below")), std::nullopt);
  EXPECT_EQ(mkdir(at("note")).message(), "Can't make " + at("note") + ": the name is taken");
  EXPECT_TRUE(mkdir(at("note/below")).isError());

  EXPECT_EQ(remove(at("2021")).message(),
            "Can't delete " + at("2021") + ": the folder isn't empty");
  EXPECT_TRUE(remove(at("2021/May/3")).isData());
  EXPECT_EQ(remove(at("2021/May/3")).message(),
            "Can't delete " + at("2021/May/3") + ": it doesn't exist");
  EXPECT_TRUE(remove(at("note")).isData());
}

TEST_F(LkFileUtilsTest, KeepsDates) {
  device.timeZone().name = "Europe/Berlin";
  folder = testing::TempDir() + "talvo-dates";  // a file system in memory may not store dates
  std::filesystem::remove_all(folder);
  EXPECT_TRUE(mkdir(folder).isData());
  std::string photo = write("a.jpg", "12345");
  EXPECT_TRUE(setFileAttributesAtPath(photo, {.fileCreationDate = "2003-03-08T00:30:00",
                                              .fileModificationDate = "2005-05-27T13:30:00"})
                  .isData());
  EXPECT_TRUE(copy(photo, at("b.jpg")).isData());
  for (auto& path : {photo, at("b.jpg")}) {
    FileAttributes known = fileAttributesAtPath(path).value();
    EXPECT_EQ(known.fileSize, 5U);
    // The expected values are local times, in seconds since 2001.
    EXPECT_EQ(known.fileCreationDate.value() + known.fileCreationDateTimezoneOffset.value(),
              68776200);
    EXPECT_EQ(known.fileModificationDate + known.fileModificationDateTimezoneOffset, 138893400);
  }
  // The copy of a photo must not have a creation date after its last change.
  EXPECT_TRUE(
      setFileAttributesAtPath(write("c.jpg", ""), {.fileModificationDate = "2005-05-27T13:30:00"})
          .isData());
  EXPECT_EQ(fileAttributesAtPath(at("c.jpg"))->fileCreationDate,
            fileAttributesAtPath(photo)->fileModificationDate);
  EXPECT_TRUE(setFileAttributesAtPath(photo, {.fileCreationDate = "yesterday"}).isError());
  EXPECT_FALSE(fileAttributesAtPath(at("missing")));
  std::filesystem::remove_all(folder);
}

TEST_F(LkFileUtilsTest, WritesToATargetWhenTheWorkIsDone) {
  auto render = [&](const Target& target, std::string_view text) {
    return doForAuthorizedPath(target, [&](const std::string& path) {
      EXPECT_EQ(LkPathUtils::leafName(path), "a.jpg");
      return text.empty() ? Outcome::error("can't render") : copy(write("source", text), path);
    });
  };
  auto target = [&](const char* name, Value behavior) {
    return Target(Table{{"folder", folder}, {"filename", name}, {"collisionBehavior", behavior}});
  };
  EXPECT_TRUE(render(at("a.jpg"), "first").isData());
  EXPECT_TRUE(render(at("a.jpg"), "second").isData());
  EXPECT_TRUE(render(target("a.jpg", "GenerateUniqueName"), "third").isData());
  EXPECT_EQ(render(target("a.jpg", "FailIfExists"), "fourth").message(),
            "File already exists and collisionBehavior is FailIfExists");
  EXPECT_EQ(render(at("a.jpg"), "").message(), "can't render");
  EXPECT_EQ(render(target("../a.jpg", {}), "fifth").message(),
            "\"../a.jpg\" can't be the name of a file or folder");
  for (auto name : {"source", "source-2", "source-3"}) EXPECT_TRUE(remove(at(name)).isData());
  EXPECT_EQ(contents(), (Contents{{"a.jpg", "second"}, {"a-2.jpg", "third"}}));
}

TEST_F(LkFileUtilsTest, MovesToTheTrash) {
  EXPECT_EQ(moveToTrash(at("a b.jpg")).message(), "file does not exist");
  std::string trash = disk.trash(folder).value();
  for (auto text : {"one", "two"}) EXPECT_TRUE(moveToTrash(write("a b.jpg", text)).isData());
  EXPECT_TRUE(moveToTrash(folder + "/").isData());
  EXPECT_EQ(contents(trash + "/files"),
            (Contents{{"a b.jpg", "one"}, {"a b-2.jpg", "two"}, {"photos", "(folder)"}}));
  EXPECT_EQ(contents(trash + "/info")["a b-2.jpg.trashinfo"],
            "[Trash Info]\nPath=" + folder + "/a%20b.jpg\nDeletionDate=2021-01-01T00:00:00\n");
  EXPECT_TRUE(moveToTrash(trash + "/files/a b.jpg").isData());
  EXPECT_EQ(contents(trash + "/files").size(), 3U);
}

TEST_F(LkFileUtilsTest, LosesNothingWhenTheDiskFailsAtAnyStep) {
  const Contents before{{"old", "old text"}, {"taken", "taken text"}};
  const struct {
    const char* name;
    std::function<Outcome()> run;
    Contents after;
  } operations[] = {
      {"save",
       [&] { return saveToUniquelyNamedFile("new text", at("taken")); },
       {{"old", "old text"}, {"taken", "taken text"}, {"taken-2", "new text"}}},
      {"copy",
       [&] { return copy(at("old"), at("new")); },
       {{"old", "old text"}, {"taken", "taken text"}, {"new", "old text"}}},
      {"move",
       [&] { return moveToUniquelyNamedFile(at("old"), at("taken")); },
       {{"taken", "taken text"}, {"taken-2", "old text"}}},
      {"second name",
       [&] { return addUniqueName(at("old"), at("taken")); },
       {{"old", "old text"}, {"taken", "taken text"}, {"taken-2", "old text"}}},
      {"replace",
       [&] { return replaceFile(at("old"), "new text"); },
       {{"old", "new text"}, {"taken", "taken text"}}},
      {"render",
       [&] {
         return doForAuthorizedPath(
             at("old"), [&](const std::string& path) { return replaceFile(path, "new text"); });
       },
       {{"old", "new text"}, {"taken", "taken text"}}},
  };
  for (auto& [name, run, after] : operations) {
    // Let a single step fail, and then all steps from some step on, as if the process were killed.
    for (uint64_t failsFor : {uint64_t{1}, sim::Disk::kEndless}) {
      for (uint64_t step = 0;; step++) {
        SCOPED_TRACE(std::string(name) + ", step " + std::to_string(step));
        if (Contents now = contents(); now != before) {
          for (auto& [file, text] : now) std::filesystem::remove_all(at(file));
          for (auto& [file, text] : before) write(file, text);
        }
        disk.faults = {.worksFor = step, .failsFor = failsFor};
        Outcome outcome = run();
        bool wasSpared = disk.faults.worksFor > 0;
        disk.faults = {};
        if (outcome.isData() || failsFor == sim::Disk::kEndless) disk.losePower();
        Contents now = contents();
        // Temporary files can be left only if the disk stays unusable, or fails while they are
        // deleted.
        if (failsFor == sim::Disk::kEndless || outcome.isData())
          std::erase_if(now, [](auto& file) {
            return file.first.starts_with('.') || file.first.ends_with(".new");
          });
        if (outcome.isData()) {
          ASSERT_EQ(now, after);
          if (wasSpared) break;
          continue;
        }
        ASSERT_THAT(outcome.message(), testing::EndsWith("the disk reports a fault"));
        // Replacing a file can't be undone, but only the last step comes after that.
        if (failsFor == sim::Disk::kEndless || now["old"] == "new text") {
          ASSERT_THAT(now, testing::AnyOf(before, after));
        } else {
          ASSERT_EQ(now, before);
        }
      }
    }
  }
}

TEST_F(LkFileUtilsTest, MovesToAnotherVolumeOrNotAtAll) {
  std::string other = testing::TempDir() + "talvo-volume";  // the simulated disk is in memory
  std::filesystem::remove_all(other);
  EXPECT_TRUE(mkdir(other).isData());
  write("old", "old text");
  const Contents photo{{"old", "old text"}};
  for (bool losesAnswers : {false, true}) {
    for (uint64_t step = 0;; step++) {
      SCOPED_TRACE(step);
      disk.faults = {.worksFor = step, .failsFor = 1, .losesAnswers = losesAnswers};
      Outcome moved = move(at("old"), other + "/old");
      bool wasSpared = disk.faults.worksFor > 0;
      disk.faults = {};
      if (moved.isData()) disk.losePower();
      ASSERT_EQ(contents(), moved.isData() ? Contents() : photo);
      ASSERT_EQ(contents(other), moved.isData() ? photo : Contents());
      if (!moved.isData()) continue;
      EXPECT_TRUE(move(other + "/old", at("old")).isData());
      if (wasSpared) break;
    }
  }
  std::filesystem::remove_all(other);
}

TEST_F(LkFileUtilsTest, SaysWhenTheDiskIsFullOrReadOnly) {
  disk.faults = {.room = 100};
  EXPECT_EQ(checkFreeSpaceAtPath(folder)->free, 100U);
  EXPECT_THAT(saveToUniquelyNamedFile(std::string(200, 'x'), at("a.jpg")).message(),
              testing::EndsWith("the disk is full"));
  disk.faults = {.isReadOnly = true};
  EXPECT_THAT(mkdir(at("2021")).message(), testing::EndsWith("the disk is read-only"));
  disk.faults = {};
  EXPECT_EQ(contents(), Contents());
}

}  // namespace
}  // namespace talvo
