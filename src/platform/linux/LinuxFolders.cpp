#include "platform/linux/LinuxFolders.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

#include "core/Error.h"

namespace talvo {

std::string LinuxFolders::home() const {
  const char* home = environment("HOME");
  return home ? home : "/";
}

std::string LinuxFolders::inData(const char* path) const {
  // The paths of photos are stored, and a sign-in belongs to one data folder. So "photos/" and
  // "./photos" have to give the same path as "photos".
  const auto folder = (std::filesystem::absolute(*data) / "").lexically_normal();
  return folder.parent_path().string() + path;
}

std::string LinuxFolders::base(const char* variable, const char* otherwise) const {
  const char* folder = environment(variable);
  // By the rules of XDG, relative paths are ignored.
  return folder && *folder == '/' ? folder : home() + otherwise;
}

/// Returns one of the user's folders. Users can move them, and the desktop stores their paths in a
/// file with lines such as XDG_PICTURES_DIR="$HOME/Bilder".
std::string LinuxFolders::userFolder(std::string_view name, const char* otherwise) const {
  if (data) return inData(otherwise);
  std::ifstream list(base("XDG_CONFIG_HOME", "/.config") + "/user-dirs.dirs");
  std::string start = "XDG_" + std::string(name) + "_DIR=\"";
  for (std::string line; std::getline(list, line);) {
    if (!line.starts_with(start)) continue;
    std::string folder = line.substr(start.size(), line.rfind('"') - start.size());
    if (folder.starts_with("$HOME/")) return home() + folder.substr(5);
    if (folder.starts_with("/")) return folder;
  }
  return home() + otherwise;
}

std::string LinuxFolders::trash() const {
  if (data) return inData("/Trash");
  return base("XDG_DATA_HOME", "/.local/share") + "/Trash";
}

StandardFolders LinuxFolders::find() const {
  std::string own = data ? inData("") : base("XDG_DATA_HOME", "/.local/share") + "/talvo";
  std::string caches = data ? own + "/Caches" : base("XDG_CACHE_HOME", "/.cache") + "/talvo";
  const char* temp = environment("TMPDIR");
  std::string resources = app + "/Resources";
  StandardFolders result{{
      {"app", app},
      {"appBuiltInPlugins", app + "/PlugIns"},
      {"zorvaAppData", own},
      {"home", home()},
      {"desktop", userFolder("DESKTOP", "/Desktop")},
      {"caches", caches},
      {"spindaraDocuments", own + "/Documents"},
      {"spindaraCaches", caches + "/Documents"},
      {"pictures", userFolder("PICTURES", "/Pictures")},
      {"applications", "/usr/share/applications"},
      {"temp", temp && *temp ? temp : "/tmp"},
      {"testdata", app + "/testdata"},
      {"Resources", resources},
      {"TranslatedStrings", resources + "/TranslatedStrings/" + language + ".txt"},
      {"MockZStrings", resources + "/MockZStrings.txt"},
  }};
  // Other users must not read these folders, or replace them by others.
  const mode_t usual = umask(077);
  std::string failure;
  for (const char* key :
       {"zorvaAppData", "caches", "spindaraDocuments", "spindaraCaches", "temp"}) {
    std::error_code error;
    std::filesystem::create_directories(result.paths[key], error);
    if (error && failure.empty())
      failure = "Can't make " + result.paths[key] + ": " + error.message();
  }
  umask(usual);
  if (!failure.empty()) throw Error(failure);
  return result;
}

OwnedFolder::OwnedFolder(const std::string& folder)
    : folder_(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
  // Some network volumes don't support locks. There, the user must not start two programs.
  if (flock(folder_, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) return;
  close(folder_);
  throw Error("Another program is using the data in " + folder);
}

OwnedFolder::~OwnedFolder() { close(folder_); }

}  // namespace talvo
