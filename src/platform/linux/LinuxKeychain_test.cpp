#include "platform/linux/LinuxKeychain.h"

#include <gmock/gmock.h>
#include <signal.h>

#include <cstdio>
#include <cstdlib>

#include "platform/sim/Disk.h"

namespace talvo {
namespace {

constexpr const char* kBus = "DBUS_SESSION_BUS_ADDRESS";

/// Stores a secret, and reads it again as a new program would.
void expectToKeep(const std::string& folder, std::string* said) {
  auto make = [&](const std::string& name) {
    return LinuxKeychain(name, [said](std::string_view text) { *said += text; });
  };
  LinuxKeychain first = make(folder);
  for (const char* value : {"old", "new"}) first.write("ada", value);
  EXPECT_EQ(make(folder).read("ada"), "new");
  EXPECT_EQ(make(folder + "/other").read("ada"), std::nullopt);
  for (int times : {1, 2}) {
    make(folder).remove("ada");
    EXPECT_EQ(first.read("ada"), std::nullopt) << times;
  }
}

TEST(LinuxKeychain, IsTheKernelsWhereNoOtherAnswers) {
  sim::Disk disk;
  setenv(kBus, "unix:path=/nowhere", true);
  std::string said;
  LinuxKeychain(disk.root(), [&](std::string_view text) { said = text; }).write("ben", "secret");
  if (said.ends_with("until this program ends")) GTEST_SKIP() << "The kernel keeps nothing here";
  said.clear();
  LinuxKeychain(disk.root(), [](std::string_view) {}).remove("ben");
  expectToKeep(disk.root(), &said);
  EXPECT_EQ(said, "-- No keychain answers: sign-ins last until you log out of this machine");
  unsetenv(kBus);
}

/// A desktop's keychain that stores its files in a separate folder.
struct Desktop {
  explicit Desktop(const std::string& folder) {
    setenv("XDG_DATA_HOME", folder.c_str(), true);
    setenv("XDG_RUNTIME_DIR", folder.c_str(), true);
    std::string address = outputOf("dbus-daemon --session --fork --print-address=1 --print-pid=1");
    size_t end = address.find('\n');
    bus = std::atoi(address.c_str() + end);
    setenv(kBus, address.substr(0, end).c_str(), true);
    outputOf("echo -n password | gnome-keyring-daemon --unlock --components=secrets 2>&1");
  }
  ~Desktop() {
    kill(bus, SIGTERM);  // the keychain ends with it
    for (const char* name : {"XDG_DATA_HOME", "XDG_RUNTIME_DIR", kBus}) unsetenv(name);
  }
  static std::string outputOf(const char* command) {
    std::string output;
    FILE* pipe = popen(command, "r");
    for (int c; (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
    pclose(pipe);
    return output;
  }
  int bus = 0;
};

TEST(LinuxKeychain, IsTheDesktops) {
  sim::Disk disk;
  Desktop desktop(disk.root());
  std::string said;
  expectToKeep(disk.root(), &said);
  EXPECT_EQ(said, "");
}

}  // namespace
}  // namespace talvo
