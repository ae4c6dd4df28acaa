#include "platform/linux/LinuxFolders.h"

#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct LinuxFoldersTest : sim::Simulated {
  std::string root = device.disk().root();
  std::map<std::string, std::string> variables{{"HOME", root + "/ann"}, {"TMPDIR", root + "/temp"}};
  LinuxFolders places{.environment = [this](const char* name) -> const char* {
                        auto found = variables.find(name);
                        return found == variables.end() ? nullptr : found->second.c_str();
                      },
                      .app = "/opt/talvo",
                      .language = "de",
                      .data = std::nullopt};
};

TEST_F(LinuxFoldersTest, FollowTheUsersSettings) {
  auto usual = places.find().paths;
  EXPECT_EQ(usual["spindaraDocuments"], root + "/ann/.local/share/talvo/Documents");
  EXPECT_EQ(usual["caches"], root + "/ann/.cache/talvo");
  EXPECT_EQ(usual["pictures"], root + "/ann/Pictures");

  variables["XDG_DATA_HOME"] = root + "/data";
  variables["XDG_CACHE_HOME"] = "relative";
  variables["TMPDIR"] = "";
  std::filesystem::create_directories(root + "/ann/.config");
  std::ofstream(root + "/ann/.config/user-dirs.dirs")
      << "# comment\nXDG_PICTURES_DIR=\"$HOME/Bilder\"\nXDG_DESKTOP_DIR=\"/mnt/desk\"\n";
  auto moved = places.find().paths;
  EXPECT_EQ(moved["zorvaAppData"], root + "/data/talvo");
  EXPECT_EQ(moved["caches"], root + "/ann/.cache/talvo");
  EXPECT_EQ(moved["pictures"], root + "/ann/Bilder");
  EXPECT_EQ(moved["desktop"], "/mnt/desk");
  EXPECT_EQ(moved["temp"], "/tmp");

  places.data = root + "/elsewhere";
  auto own = places.find().paths;
  for (auto key : {"zorvaAppData", "spindaraDocuments", "caches", "spindaraCaches"}) {
    EXPECT_TRUE(own[key].starts_with(root + "/elsewhere")) << key;
    EXPECT_TRUE(std::filesystem::is_directory(own[key])) << key;
  }
  EXPECT_EQ(own["pictures"], root + "/elsewhere/Pictures");
  EXPECT_EQ(places.trash(), root + "/elsewhere/Trash");
  for (const char* same : {"/elsewhere/", "/./elsewhere", "/ann/../elsewhere//"}) {
    places.data = root + same;
    EXPECT_EQ(places.find().paths, own) << same;
  }
}

TEST_F(LinuxFoldersTest, AreNeitherReadNorReplacedByOthers) {
  const mode_t usual = umask(0);
  places.find();
  umask(usual);
  using enum std::filesystem::perms;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(root + "/ann"))
    EXPECT_EQ(entry.status().permissions(), owner_all) << entry.path();
}

TEST_F(LinuxFoldersTest, BelongToOneProgramAtATime) {
  std::filesystem::create_directory(root + "/other");
  {
    OwnedFolder mine(root);
    OwnedFolder other(root + "/other");
    EXPECT_EQ(errorOf([&] { OwnedFolder again(root); }),
              "Another program is using the data in " + root);
  }
  EXPECT_EQ(errorOf([&] { OwnedFolder again(root); }), "no error");
}

}  // namespace
}  // namespace talvo
