#include "platform/linux/LinuxReachability.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cstring>
#include <fstream>

#include "platform/HttpMessages.h"

namespace talvo {

namespace {

union Address {
  sockaddr any;
  sockaddr_in v4;
  sockaddr_in6 v6;
};

/// Returns the host's address if it is an IP address. For a name, returns an address that is
/// reserved for documentation, and stands for any server on the internet.
Address addressOf(const std::string& host, int family) {
  constexpr in_port_t kDiscard = 9;
  bool isLocal = isLocalHost(host);
  Address address{};
  address.any.sa_family = static_cast<sa_family_t>(family);
  if (family == AF_INET) {
    address.v4.sin_port = htons(kDiscard);
    if (inet_pton(family, host.c_str(), &address.v4.sin_addr) != 1)
      inet_pton(family, isLocal ? "127.0.0.1" : "203.0.113.1", &address.v4.sin_addr);
  } else {
    address.v6.sin6_port = htons(kDiscard);
    if (inet_pton(family, host.c_str(), &address.v6.sin6_addr) != 1)
      inet_pton(family, isLocal ? "::1" : "2001:db8::1", &address.v6.sin6_addr);
  }
  return address;
}

/// Returns the address that this device would use to reach the target. Its family is AF_UNSPEC if
/// there is no route.
Address sourceTowards(const Address& target) {
  Address source{};
  int family = target.any.sa_family;
  int probe = socket(family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (probe < 0) return source;
  // For a datagram socket, this only looks up the route and sends nothing.
  socklen_t size = family == AF_INET ? sizeof target.v4 : sizeof target.v6;
  if (connect(probe, &target.any, size) != 0 || getsockname(probe, &source.any, &size) != 0)
    source = {};
  close(probe);
  return source;
}

bool isSame(const Address& a, const sockaddr* b) {
  if (!b || a.any.sa_family != b->sa_family) return false;
  if (b->sa_family == AF_INET)
    return a.v4.sin_addr.s_addr == reinterpret_cast<const sockaddr_in*>(b)->sin_addr.s_addr;
  return std::memcmp(&a.v6.sin6_addr, &reinterpret_cast<const sockaddr_in6*>(b)->sin6_addr,
                     sizeof a.v6.sin6_addr) == 0;
}

bool isCellular(const std::string& interfaceName) {
  std::ifstream facts("/sys/class/net/" + interfaceName + "/uevent");
  for (std::string line; std::getline(facts, line);)
    if (line == "DEVTYPE=wwan") return true;
  return false;
}

std::string statusThrough(const Address& source) {
  ifaddrs* interfaces = nullptr;
  if (getifaddrs(&interfaces) != 0) return "wifi";
  std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owned(interfaces, freeifaddrs);
  for (; interfaces; interfaces = interfaces->ifa_next) {
    if (!isSame(source, interfaces->ifa_addr)) continue;
    // Routes may remain after the cable was disconnected.
    if (!(interfaces->ifa_flags & IFF_RUNNING)) return "unreachable";
    return isCellular(interfaces->ifa_name) ? "wwan" : "wifi";
  }
  return "wifi";
}

int openChanges() {
  int changes = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);
  sockaddr_nl address{};
  address.nl_family = AF_NETLINK;
  address.nl_groups =
      RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR | RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_ROUTE;
  if (changes < 0 || bind(changes, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0)
    return changes;
  close(changes);
  return -1;
}

}  // namespace

LinuxReachability::LinuxReachability()
    : changes_(openChanges()), stop_(eventfd(0, EFD_CLOEXEC)), thread_([this] { listen(); }) {}

LinuxReachability::~LinuxReachability() {
  eventfd_write(stop_, 1);
  thread_.join();
  close(stop_);
  if (changes_ >= 0) close(changes_);
}

void LinuxReachability::listen() {
  // If the kernel can't report changes, check every ten seconds.
  const int patience = changes_ >= 0 ? -1 : 10'000;
  for (;;) {
    pollfd sources[] = {{stop_, POLLIN, 0}, {changes_, POLLIN, 0}};
    if (poll(sources, 2, patience) < 0) continue;
    if (sources[0].revents) return;
    char news[8192];  // ignored, since the routes are read again
    while (changes_ >= 0 && recv(changes_, news, sizeof news, 0) > 0) {
    }
    networkChanged();
  }
}

std::string LinuxReachability::statusOf(const std::string& host) {
  for (int family : {AF_INET, AF_INET6}) {
    // Skip an IP address of the other family.
    in6_addr other;
    if (inet_pton(family == AF_INET ? AF_INET6 : AF_INET, host.c_str(), &other) == 1) continue;
    Address source = sourceTowards(addressOf(host, family));
    if (source.any.sa_family == AF_UNSPEC) continue;
    if (std::string status = statusThrough(source); status != "unreachable") return status;
  }
  return "unreachable";
}

}  // namespace talvo
