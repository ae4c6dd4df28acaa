/*
 * Tests LinuxFiles in a folder of the simulated device's disk. To imitate volumes and faults that
 * the machine doesn't have, seccomp filters make chosen system calls fail with chosen errors. A
 * filter can't be taken off again, so the tests install it on a short-lived thread and join that
 * before they go on.
 */
#include "platform/linux/LinuxFiles.h"

#include <fcntl.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <filesystem>
#include <thread>

#include "testing/Simulated.h"

namespace talvo {
namespace {

// Ends the filter: the call isn't carried out and fails with this errno.
sock_filter answer(int code) {
  return {BPF_RET | BPF_K, 0, 0, SECCOMP_RET_ERRNO | static_cast<uint32_t>(code)};
}
// Loads 32 bits of seccomp_data, which the next comparisons look at.
sock_filter load(size_t offset) {
  return {BPF_LD | BPF_W | BPF_ABS, 0, 0, static_cast<uint32_t>(offset)};
}
// Goes on with the next instruction if the loaded word equals the value, otherwise skips that
// many.
sock_filter unless(uint32_t value, uint8_t skipped) {
  return {BPF_JMP | BPF_JEQ | BPF_K, 0, skipped, value};
}

/// Lets the filter answer the system calls of this thread from now on.
void filterCalls(std::span<sock_filter> program) {
  sock_fprog filter{.len = static_cast<uint16_t>(program.size()), .filter = program.data()};
  // Without this, a process without privileges may not install a filter.
  ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
  ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
}

/// From now on, the calling thread can list the files of a disk, but not find out about them.
void pretendDamagedDisk() {
  // Calls other than newfstatat skip three instructions and reach the last one, which allows them.
  // args[3] holds the flags: with AT_EMPTY_PATH the call asks about an open descriptor and is
  // allowed too, otherwise it fails with EIO.
  sock_filter program[] = {load(offsetof(seccomp_data, nr)),
                           unless(SYS_newfstatat, 3),
                           load(offsetof(seccomp_data, args[3])),
                           {BPF_JMP | BPF_JSET | BPF_K, 1, 0, AT_EMPTY_PATH},  // an open file
                           answer(EIO),
                           {BPF_RET | BPF_K, 0, 0, SECCOMP_RET_ALLOW}};
  filterCalls(program);
}

/// From now on, the calling thread sees a volume like a memory card or a network volume: it doesn't
/// support files without a name, syncing, or renaming without replacing. `knowsLinks` says whether
/// a file can have two names.
void pretendSimpleVolume(bool knowsLinks) {
  // `unless` steps over the answer for its call, so other calls reach the last line, which allows
  // them. The flags of openat replace the call number as the loaded word, so that check must come
  // last. ~0U matches no call, which leaves links working. O_TMPFILE includes the bit of
  // O_DIRECTORY; it is taken out, or opening a folder would fail too.
  sock_filter program[] = {
      load(offsetof(seccomp_data, nr)),
      unless(SYS_renameat2, 1),
      answer(EINVAL),
      unless(knowsLinks ? ~0U : SYS_link, 1),
      answer(EPERM),
      unless(SYS_fsync, 1),
      answer(EINVAL),
      unless(SYS_openat, 3),
      load(offsetof(seccomp_data, args[2])),
      {BPF_JMP | BPF_JSET | BPF_K, 0, 1, O_TMPFILE & ~O_DIRECTORY},
      answer(EOPNOTSUPP),
      {BPF_RET | BPF_K, 0, 0, SECCOMP_RET_ALLOW},
  };
  filterCalls(program);
}

struct LinuxFilesTest : sim::Simulated {
  std::string folder = device.disk().root() + "/";
  LinuxFiles files{folder + "trash"};

  void write(const std::string& path, std::string_view text) {
    auto draft = files.makeDraft(folder);
    draft->write(text);
    ASSERT_TRUE(draft->publish(path));
  }
};

TEST_F(LinuxFilesTest, TakesOnlyFreeNamesOnEveryVolume) {
  const std::function<void()> volumes[] = {[] {}, [] { pretendSimpleVolume(true); },
                                           [] { pretendSimpleVolume(false); }};
  for (auto& prepare : volumes) {
    folder = device.disk().root() + "/volume";
    ASSERT_TRUE(files.makeFolder(folder));
    folder += "/";
    std::thread([&] {
      prepare();
      write(folder + "a", "one");
      {
        auto draft = files.makeDraft(folder);
        draft->write("two");
        EXPECT_FALSE(draft->publish(folder + "a"));
        EXPECT_TRUE(draft->publish(folder + "b"));
        // This draft is destroyed at once and must leave no file, which the list of names below
        // confirms.
        files.makeDraft(folder)->write("never published");
      }
      EXPECT_FALSE(files.renameIfFree(folder + "a", folder + "b"));
      EXPECT_TRUE(files.renameIfFree(folder + "a", folder + "c"));
      EXPECT_TRUE(files.makeFolder(folder + "d"));
      EXPECT_FALSE(files.renameIfFree(folder + "d", folder + "c"));
      EXPECT_TRUE(files.renameIfFree(folder + "d", folder + "e"));
      // "d" has become "e", so there is nothing to move. The attempt must not leave a placeholder
      // "f" behind.
      EXPECT_THROW(files.renameIfFree(folder + "d", folder + "f"), DiskError);
      files.syncFolder(folder);
      EXPECT_EQ(files.read(folder + "b"), "two");
      EXPECT_EQ(files.read(folder + "c"), "one");
    }).join();
    std::vector<std::string> names;
    for (auto& entry : files.list(folder)) names.push_back(entry.name);
    EXPECT_THAT(names, testing::UnorderedElementsAre("b", "c", "e"));
    std::filesystem::remove_all(folder);
  }
}

TEST_F(LinuxFilesTest, GivesNewFilesTheRightsThatTheUserWantsOnEveryVolume) {
  // The umask belongs to the whole process, so it also holds in the thread. It turns 0666 into
  // 0640, the rights expected below.
  const mode_t usual = umask(027);
  std::thread([&] {
    write(folder + "a", "one");
    // The first file was a nameless draft; the second has to be a hidden one, which mkostemp
    // creates with 0600.
    pretendSimpleVolume(true);
    write(folder + "b", "two");
  }).join();
  umask(usual);
  using enum std::filesystem::perms;
  for (const char* name : {"a", "b"})
    EXPECT_EQ(std::filesystem::status(folder + name).permissions(),
              owner_read | owner_write | group_read)
        << name;
}

TEST_F(LinuxFilesTest, TellsFilesFromFoldersAndLinks) {
  write(folder + "file", "text");
  std::filesystem::create_symlink(folder + "file", folder + "toFile");
  std::filesystem::create_symlink(folder, folder + "toFolder");
  std::filesystem::create_symlink(folder + "missing", folder + "nowhere");
  std::map<std::string, Files::Entry::Kind> kinds;
  for (auto& entry : files.list(folder)) kinds[entry.name] = entry.kind;
  using Kind = Files::Entry::Kind;
  EXPECT_EQ(kinds["file"], Kind::file);
  EXPECT_EQ(kinds["toFile"], Kind::file);
  EXPECT_EQ(kinds["home"], Kind::folder);
  EXPECT_EQ(kinds["toFolder"], Kind::other);
  EXPECT_EQ(kinds["nowhere"], Kind::other);
  EXPECT_TRUE(files.attributes(folder + "nowhere"));  // the name is taken
}

TEST_F(LinuxFilesTest, ListsAFileThatADamagedDiskKnowsNothingAbout) {
  ASSERT_TRUE(files.makeFolder(folder + "card"));
  write(folder + "card/photo.jpg", "");
  std::vector<Files::Entry> entries;
  std::thread([&] {
    pretendDamagedDisk();
    entries = files.list(folder + "card");
  }).join();
  ASSERT_EQ(entries.size(), 1u);
  EXPECT_EQ(entries[0].kind, Files::Entry::Kind::file);
}

TEST_F(LinuxFilesTest, WaitsForNobodyWhoWritesIntoAPipe) {
  std::string pipe = folder + "pipe.jpg";
  // Nobody writes into this pipe, so opening it to read would hang the test.
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  EXPECT_THROW(files.openToRead(pipe), DiskError);
}

TEST_F(LinuxFilesTest, AppendsAndMaps) {
  files.openToAppend(folder + "log")->write("one ");
  auto log = files.openToAppend(folder + "log");
  log->write("two");
  SharedBytes mapped = files.map(folder + "log");
  // The mapping must keep the contents although the name and the descriptor are gone.
  files.remove(folder + "log");
  EXPECT_EQ(mapped.view(), "one two");
  write(folder + "empty", "");
  EXPECT_EQ(files.map(folder + "empty").view(), "");
  EXPECT_THROW(files.map(folder + "missing"), DiskError);
}

}  // namespace
}  // namespace talvo
