#pragma once

// A client for tests that kill the service or its disk. It remembers what the service has to keep.

#include <gtest/gtest.h>

#include <set>

#include "core/Format.h"
#include "service/Service.h"
#include "util/LkJsonDecoder.h"

namespace talvo::cloud {

/// Sends photos, and remembers what the service has confirmed.
struct PhotoSender {
  using Ask = std::function<HttpResponse(const HttpRequest&)>;
  static std::string idOf(int n) { return formatText("%032d", n); }

  /// Sends a photo. Returns false if the service doesn't confirm all of it.
  bool send(const Ask& ask, int n) {
    std::string revision = catalog + "/assets/" + idOf(n) + "/revisions/" + idOf(n);
    HttpRequest create = user.request("PUT", revision, R"({"subtype":"jpeg","payload":{}})");
    HttpRequest upload =
        user.request("PUT", revision + "/master", masterOf(n), {{"Content-Type", "image/jpeg"}});
    if (ask(create).status != 201 || ask(upload).status != 201) return false;
    confirmed.insert(n);
    return true;
  }
  static std::string masterOf(int n) {
    return "\xff\xd8\xff" + std::string(10'000, static_cast<char>('a' + n % 26)) +
           std::to_string(n);
  }

  /// Checks that every confirmed photo is there. Also checks that changes since the last check have
  /// later times than all changes before it.
  void check(const Ask& ask) {
    for (int n : confirmed) {
      std::string id = idOf(n);
      HttpResponse master =
          ask(user.request("GET", catalog + "/assets/" + id + "/revisions/" + id + "/master"));
      ASSERT_EQ(master.status, 200) << "photo " << n;
      ASSERT_EQ(master.body.view(), masterOf(n));
    }
    std::map<std::string, std::string> times;
    for (std::string next = catalog + "/updates", last; next != last;) {
      last = next;
      HttpResponse answer = ask(user.request("GET", next));
      Table page = LkJsonDecoder::decodeWebSafeJson(Value(answer.body.view())).table();
      for (const Value& entry : page["updates"].table().items())
        times[entry.table()["updated"].toText()] = entry.table()["_id"].toText();
      next = page["links"].table()["next"].table()["href"].toText();
    }
    for (auto& [time, id] : times)
      ASSERT_TRUE(time > latest || seen[time] == id) << time << " came twice";
    seen = times;
    if (!times.empty()) latest = std::max(latest, times.rbegin()->first);
  }

  User user;
  std::string catalog;
  std::set<int> confirmed = {};
  std::map<std::string, std::string> seen = {};
  std::string latest = {};
};

}  // namespace talvo::cloud
