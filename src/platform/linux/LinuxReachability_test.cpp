#include "platform/linux/LinuxReachability.h"

#include <gmock/gmock.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "core/Mutex.h"

namespace talvo {
namespace {

constexpr int kNoNetworkOfItsOwn = 77;

/// Waits for a change of the network, in a process with its own network. Returns the exit code.
int hearOfTheLoopbackGoingUp() {
  if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return kNoNetworkOfItsOwn;
  Mutex mutex;
  Condition changed;
  std::string local, outside;
  LinuxReachability reachability;
  auto keep = [&](std::string& place) {
    return [&](const std::string& status) {
      Lock lock(mutex);
      place = status;
      changed.notifyAll();
    };
  };
  auto first = reachability.hostIsReachable("api.localhost", keep(local));
  auto second = reachability.hostIsReachable("photos.example", keep(outside));
  if (local != "unreachable" || outside != "unreachable") return 1;

  ifreq request{};
  request.ifr_name[0] = 'l', request.ifr_name[1] = 'o';
  request.ifr_flags = IFF_UP;
  int control = socket(AF_INET, SOCK_DGRAM, 0);
  if (ioctl(control, SIOCSIFFLAGS, &request) != 0) return 2;
  close(control);
  Lock lock(mutex);
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
  while (local != "wifi")
    if (!changed.waitUntil(mutex, end)) return 3;
  return outside == "unreachable" ? 0 : 4;
}

TEST(LinuxReachability, HearsWhenTheNetworkChanges) {
  pid_t child = fork();
  if (child == 0) _exit(hearOfTheLoopbackGoingUp());
  int status = 0;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  ASSERT_TRUE(WIFEXITED(status));
  if (WEXITSTATUS(status) == kNoNetworkOfItsOwn) GTEST_SKIP() << "needs a network namespace";
  EXPECT_EQ(WEXITSTATUS(status), 0);
}

}  // namespace
}  // namespace talvo
