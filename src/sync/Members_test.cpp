// People who come and go in a library, on a tablet that they share, over a bad network and with
// kills. Whatever the others do, nothing is lost of what somebody has made who is still there.

#include "catalog/ZuCatCaptions.h"
#include "catalog/ZuCatComments.h"
#include "catalog/ZuCatUsers.h"
#include "core/Format.h"
#include "sync/SyncFixture.h"
#include "testing/Seeds.h"

namespace talvo {
namespace {

struct MembersHistory : SyncFixture {
  explicit MembersHistory(uint64_t seed) : SyncFixture(seed), random(seed) {}
  void TestBody() override {}
  size_t pick(size_t count) { return random() % count; }
  void tell(const std::string& what) { told += formatText("%7.1f %s\n", world.now(), what); }

  struct Person {
    cloud::User user;
    std::string email;
    bool isMember = false;
  };
  /// What somebody has made; who leaves takes along what isn't sent yet.
  struct Made {
    const Person* by;
    std::string caption = "nil";
    const Person* captionBy = by;
  };

  std::string anyPhoto() {
    const auto shown = tablet->column("SELECT docId FROM coreInfo");
    return shown.empty() ? "" : shown[pick(shown.size())];
  }
  void handToAnyMember() {
    do user = &people[pick(people.size())];
    while (!user->isMember);
    tell("to " + user->email);
    tablet->handTo(user->user, static_cast<double>(pick(3)));
    showLibraries();
  }
  /// The app shows them to whoever has signed in.
  void showLibraries() {
    tablet->in([&] {
      ZuCatalogList::catalogsP(*tablet->user)->runUntilDone();
      ZuCatalogList::sharedCatalogsP(*tablet->user)->runUntilDone();
    });
  }
  void leave() {
    if (user == &people[0]) return;  // it is her library
    if (pick(2) == 0) tablet->in([&] { ZuCatSyncStatus::setSyncEnabled(*tablet->catalog, false); });
    tablet->process->reachability().set("wifi");
    const std::string left =
        tablet->outcomeOf([&] { return ZuCatUsers::removeUserP(*tablet->catalog, user->email); });
    tell(user->email + " leaves: " + left);
    user->isMember = left != "data, true";
    auto isHis = [&](const auto& made) { return made.second.by == user; };
    if (!user->isMember) {
      std::erase_if(photos, isHis);
      std::erase_if(comments, isHis);
      for (auto& [id, photo] : photos)
        if (photo.captionBy == user) photo.caption = "";  // nobody can tell
    }
    settle(static_cast<double>(pick(3)) * 2);
    handToAnyMember();
  }

  void step() {
    const size_t kind = pick(16);
    if (kind < 2) {
      const std::string id = tablet->import(formatText("20%02d-01-01T00:00:00", 10 + pick(15)));
      settle(0.5);
      tell(user->email + " adds " + id);
      photos.emplace(id, Made{user});
    } else if (kind < 6) {
      const std::string photo = anyPhoto(), text = "v" + std::to_string(pick(100'000));
      if (photo.empty()) return;
      tell(user->email + " says " + text + " of " + photo);
      if (kind == 5) {
        comments.emplace(tablet
                             ->dataOf([&] {
                               return ZuCatComments::addCommentP(*tablet->catalog, "", photo, text);
                             })
                             .toText(),
                         Made{user});
      } else {
        tablet->dataOf(
            [&] { return ZuCatCaptions::setAssetCaptionP(*tablet->catalog, photo, text); });
        if (auto known = photos.find(photo); known != photos.end())
          known->second.caption = text, known->second.captionBy = user;
      }
    } else if (kind < 8) {
      tell("network");
      tablet->process->reachability().set(pick(3) == 0 ? "wifi" : "unreachable");
    } else if (kind < 10) {
      leave();
    } else if (kind < 12) {
      Person& guest = people[1 + pick(2)];
      tell(guest.email + " comes");
      if (!std::exchange(guest.isMember, true)) letIn(guest.user, guest.email);
    } else if (kind < 15) {
      handToAnyMember();
    } else {
      tell("killed");
      tablet->kill();
      tablet->start();
      showLibraries();
    }
  }

  void run() {
    tablet = &add("tablet", ann);
    showLibraries();
    for (int i = 0; i < 60; i++) {
      step();
      settle(std::array{0.0, 0.1, 2.0, 30.0}[pick(4)]);
    }
    tablet->process->reachability().set("wifi");
    for (Person& person : people) {  // each sends what only they may say
      if (!person.isMember) continue;
      tablet->handTo(person.user);
      settle(300);
    }
    Device& phone = add("phone", ann);
    settle(200);
    const auto shown = phone.column("SELECT docId FROM coreInfo");
    for (auto& [id, photo] : photos) {
      EXPECT_THAT(shown, testing::Contains(id));
      if (!photo.caption.empty())
        EXPECT_EQ(phone.document("asset", id)["caption"].toText(), photo.caption) << id;
    }
    const auto said = phone.column("SELECT docId FROM comment");
    for (auto& [id, comment] : comments) EXPECT_THAT(said, testing::Contains(id));
  }

  std::mt19937_64 random;
  std::array<Person, 3> people{
      {{ann, "ann@example.com", true},
       {cloud.signUp("ben@example.com", "secret", "Ben", "Example"), "ben@example.com"},
       {cloud.signUp("cleo@example.com", "secret", "Cleo", "Example"), "cleo@example.com"}}};
  Device* tablet = nullptr;
  Person* user = &people[0];  // of the tablet
  std::map<std::string, Made> photos, comments;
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
