// People who come and go in a library, on a tablet that they share, over a bad network and with
// kills. Whatever the others do, nothing is lost of what somebody has made who hasn't left.

#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCaptions.h"
#include "catalog/ZuCatComments.h"
#include "catalog/ZuCatUsers.h"
#include "catalog/ZuFilePaths.h"
#include "core/Format.h"
#include "sync/SyncFixture.h"
#include "testing/Seeds.h"

namespace talvo {
namespace {

struct MembersHistory : SyncFixture {
  explicit MembersHistory(uint64_t seed)
      : SyncFixture(seed), random(seed), hasOwner(seed % 2 == 0) {
    usesSlotStore = seed % 5 == 4;
  }
  void TestBody() override {}
  size_t pick(size_t count) { return random() % count; }
  void tell(const std::string& what) { told += formatText("%7.1f %s\n", world.now(), what); }

  struct Person {
    cloud::User user;
    std::string email;
    bool isMember = false;
    bool hasLibrary = false;  // on the tablet
  };
  /// What somebody has made; who leaves takes along what isn't sent yet.
  struct Made {
    const Person* by;
    std::string caption = "nil";
    const Person* captionBy = by;
  };

  std::string anyPhoto() {
    const auto shown = tablet->column("SELECT docId FROM importSource");
    return shown.empty() ? "" : shown[pick(shown.size())];
  }
  void invite(Person& guest) {
    tell(guest.email + " comes");
    if (!std::exchange(guest.isMember, true)) letIn(guest.user, guest.email);
  }
  void handTo(Person& next) {
    tell("to " + next.email);
    user = &next;
    const bool isNew = !std::exchange(next.hasLibrary, true);
    if (isNew) tablet->process->reachability().set("wifi");  // or the app couldn't show the library
    tablet->handTo(next.user, static_cast<double>(pick(3)));
    showLibraries();
    if (isNew) settle(2);
  }
  void handToAnyMember() {
    std::vector<Person*> members;
    for (Person& person : people)
      if (person.isMember && (hasOwner || &person != &people[0])) members.push_back(&person);
    if (members.empty()) invite(*members.emplace_back(&people[1 + pick(2)]));
    handTo(*members[pick(members.size())]);
  }
  /// The app shows them to whoever has signed in.
  void showLibraries() {
    tablet->in([&] {
      ZuCatalogList::catalogsP(*tablet->user)->runUntilDone();
      ZuCatalogList::sharedCatalogsP(*tablet->user)->runUntilDone();
    });
  }

  /// The user leaves. Others may use the tablet before the service answers.
  void leave() {
    if (user == &people[0]) return;  // it is her library
    Person& leaver = *user;
    if (pick(2) == 0) tablet->in([&] { ZuCatSyncStatus::setSyncEnabled(*tablet->catalog, false); });
    tablet->process->reachability().set("wifi");
    const bool isSlow = pick(2) == 0;
    if (isSlow)
      cloud.faults().add({.method = "POST", .path = "/v1.0/catalogs/*", .times = 1, .delay = 20.0});
    std::optional<std::string> left;
    tablet->in([&] {
      ZuCatUsers::removeUserP(*tablet->catalog, leaver.email)
          ->observeP([&](const Outcome& outcome) { left = outcome.toText(); })
          ->runUntilDone();
    });
    const bool wasMember = std::exchange(leaver.isMember, false);
    if (isSlow) {
      settle(2);
      if (left == "data, true") {
        forgetWhatIsBy(leaver);
      } else if (pick(3) == 0) {
        invite(leaver);
        make();
      }
      for (size_t i = pick(3); i > 0; i--) {
        handToAnyMember();
        make();
      }
      if (pick(2) == 0) handTo(leaver);
    }
    if (isSlow && pick(4) == 0) {
      kill();
      settle(20);
      // The request may not have arrived. Whoever has been invited again meanwhile stays a member.
      if (!leaver.isMember) removeOnService(leaver);
      left = "data, true";
    }
    EXPECT_TRUE(world.runUntil([&] { return left.has_value(); }, 600));
    tell(leaver.email + " has left: " + *left);
    if (left != "data, true") {
      leaver.isMember = wasMember;
    } else if (!leaver.isMember) {  // or else the leaver has been invited again
      forgetWhatIsBy(leaver);
    }
    settle(0.1 + static_cast<double>(pick(3)) * 2);  // nobody signs in faster
    handToAnyMember();
  }
  void forgetWhatIsBy(Person& leaver) {
    leaver.hasLibrary = false;
    auto isHis = [&](const auto& made) { return made.second.by == &leaver; };
    for (auto* things : {&photos, &comments, &albums, &shots}) std::erase_if(*things, isHis);
    for (auto& [id, photo] : photos)
      if (photo.captionBy == &leaver) photo.caption = "";  // nobody can tell
  }
  void removeOnService(const Person& guest) {
    cloud.answer(ann.request("POST", "/v1.0/catalogs/" + catalogId,
                             R"({"users":["-mailto:)" + guest.email + R"("]})"));
  }
  void kill() {
    tell("killed");
    tablet->kill();
    tablet->start();
    showLibraries();
  }
  /// The owner removes somebody, whose photos, albums and captions the others still send.
  void throwOut(Person& guest) {
    if (!std::exchange(guest.isMember, false)) return;
    tell(guest.email + " is removed");
    removeOnService(guest);
    std::erase_if(comments, [&](const auto& made) { return made.second.by == &guest; });
    if (user == &guest) pick(2) == 0 ? leave() : handToAnyMember();
  }

  /// The user adds a photo, a shot, an album, a caption or a comment.
  void make() {
    const size_t kind = pick(8);
    const std::string text = "v" + std::to_string(++made);  // two albums can't have the same name
    if (kind < 2) {
      const std::string id = tablet->import(formatText("20%02d-01-01T00:00:00", 10 + pick(15)));
      settle(0.5);
      tell(user->email + " adds " + id);
      photos.emplace(id, Made{user});
    } else if (kind == 2) {
      tell(user->email + " takes a picture " + text);
      const std::string path = tablet->in([&] {
        const std::string folder =
            LkPathUtils::child(ZuFilePaths::shotsFolder(catalogId), user->user.id);
        EXPECT_TRUE(LkFileUtils::mkdir(folder).isData());
        return LkFileUtils::saveToUniquelyNamedFile("shot", folder + "/" + text)[0].toText();
      });
      shots.emplace(path, Made{user});
    } else if (kind == 3) {
      tell(user->email + " makes the album " + text);
      const Value id =
          tablet->dataOf([&] { return ZuCatAlbums::createAlbumP(*tablet->catalog, text); });
      albums.emplace(id.toText(), Made{user});
    } else if (const std::string photo = anyPhoto(); !photo.empty()) {
      tell(user->email + " says " + text + " of " + photo);
      if (kind == 4) {
        const Value id = tablet->dataOf(
            [&] { return ZuCatComments::addCommentP(*tablet->catalog, "", photo, text); });
        comments.emplace(id.toText(), Made{user});
      } else {
        tablet->dataOf(
            [&] { return ZuCatCaptions::setAssetCaptionP(*tablet->catalog, photo, text); });
        if (auto known = photos.find(photo); known != photos.end())
          known->second.caption = text, known->second.captionBy = user;
      }
    }
  }

  void step() {
    const size_t kind = pick(17);
    if (kind < 7) {
      make();
    } else if (kind < 9) {
      tell("network");
      tablet->process->reachability().set(pick(3) == 0 ? "wifi" : "unreachable");
    } else if (kind < 11) {
      leave();
    } else if (kind < 12) {
      invite(people[1 + pick(2)]);
    } else if (kind < 13) {
      throwOut(people[1 + pick(2)]);
    } else if (kind < 16) {
      handToAnyMember();
    } else {
      kill();
    }
  }

  void run() {
    if (!hasOwner) {
      user = &people[1];
      invite(*user);
    }
    tablet = &add("tablet", user->user);
    handTo(*user);
    for (int i = 0; i < 60 && !HasFailure(); i++) {
      step();
      settle(std::array{0.0, 0.1, 2.0, 30.0}[pick(4)]);
    }
    for (const auto& [path, shot] : shots)
      EXPECT_TRUE(tablet->in([&] { return LkFileUtils::exists(path).has_value(); })) << path;
    tablet->process->reachability().set("wifi");
    for (Person& person : people) {  // each sends what only they may say
      if (!person.isMember) continue;
      tablet->handTo(person.user);
      settle(300);
    }
    Device& phone = add("phone", ann);
    settle(200);
    const auto shown = phone.column("SELECT docId FROM importSource");
    for (auto& [id, photo] : photos) {
      EXPECT_THAT(shown, testing::Contains(id));
      if (!photo.caption.empty())
        EXPECT_EQ(phone.document("asset", id)["caption"].toText(), photo.caption) << id;
    }
    const auto said = phone.column("SELECT docId FROM comment");
    for (auto& [id, comment] : comments)
      if (!usesSlotStore) EXPECT_THAT(said, testing::Contains(id));  // the slot store sends none
    const auto named = phone.column("SELECT docId FROM albums");
    for (auto& [id, album] : albums) EXPECT_THAT(named, testing::Contains(id));
  }

  int made = 0;
  std::mt19937_64 random;
  const bool hasOwner;  // whether the library's owner uses the tablet, too
  std::array<Person, 3> people{
      {{ann, "ann@example.com", true},
       {cloud.signUp("ben@example.com", "secret", "Ben", "Example"), "ben@example.com"},
       {cloud.signUp("cleo@example.com", "secret", "Cleo", "Example"), "cleo@example.com"}}};
  Device* tablet = nullptr;
  Person* user = &people[0];  // of the tablet
  std::map<std::string, Made> photos, comments, albums;
  std::map<std::string, Made> shots;  // by path
  std::string told;
};

TEST(SharingHistories, LoseNothingOfWhoStays) {
  for (uint64_t seed : seeds(6)) {
    MembersHistory history(seed);
    history.run();
    if (HasFailure()) std::cout << "seed " << seed << ":\n" << history.told;
    history.TearDown();
    if (HasFailure()) break;
  }
}

}  // namespace
}  // namespace talvo
