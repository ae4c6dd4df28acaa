/*
 * Checks that a delay queue updates each changed object once at the next idle step, skips closed
 * and destroyed ones, and copes with being dropped before that step or during an update.
 */
#include "extras/HxDelayQueue.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct Album final : Closeable {
  std::string_view className() const noexcept override { return "Album"; }
};

struct HxDelayQueueTest : sim::Simulated {};

TEST_F(HxDelayQueueTest, ADelayQueueUpdatesEachOnce) {
  std::vector<Album*> updated;
  auto queue = make<HxDelayQueue<Album>>([&](Album& album) {
    updated.push_back(&album);
    // Thrown after the album is recorded. Each update is guarded by itself, so b still gets its
    // turn after a.
    throw Error("nobody else's trouble");
  });
  auto a = make<Album>(), b = make<Album>(), closed = make<Album>(), gone = make<Album>();
  for (auto& album : {a, closed, a, Ref<Album>(), gone, b}) queue->enqueue(album);
  closed->close();
  // The queue holds albums weakly, so this destroys the album.
  gone = nullptr;
  EXPECT_THAT(updated, IsEmpty());
  universe.runUntilQuiet();
  EXPECT_THAT(updated, ElementsAre(a.get(), b.get()));

  // Queuing a again works because runNow forgets the known objects.
  queue->enqueue(a);
  queue->runNow();
  EXPECT_THAT(updated, ElementsAre(a.get(), b.get(), a.get()));
  queue->enqueue(b);
  // The idle step holds the queue weakly too, so b isn't updated and the count stays at 3.
  queue = nullptr;
  universe.runUntilQuiet();
  EXPECT_EQ(updated.size(), 3u) << "the queue has gone";
}

TEST_F(HxDelayQueueTest, AnUpdateCanDropTheQueue) {
  std::string updated;
  auto a = make<Album>(), b = make<Album>();
  Ref<HxDelayQueue<Album>> queue;
  queue = make<HxDelayQueue<Album>>([&](Album& album) {
    // Drops the last outside reference during runNow, whose own reference keeps the queue and this
    // function alive until b is done.
    queue = nullptr;
    updated += &album == a.get() ? "a" : "b";
  });
  queue->enqueue(a);
  queue->enqueue(b);
  queue->runNow();
  EXPECT_EQ(updated, "ab");
}

}  // namespace
}  // namespace talvo
