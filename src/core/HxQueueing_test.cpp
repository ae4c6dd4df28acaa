#include "core/HxQueueing.h"

#include <gmock/gmock.h>

#include <memory>

namespace talvo::HxQueueing {
namespace {

using testing::Pair;

TEST(HxQueueing, GivesTheOldestOrTheNewestFirst) {
  for (Order order : {Order::oldestFirst, Order::newestFirst}) {
    bool isQueue = order == Order::oldestFirst;
    Queue<int> queue(order);
    EXPECT_EQ(queue.pop(), std::nullopt);
    EXPECT_EQ(queue.peek(), nullptr);
    EXPECT_EQ(queue.peekTail(), nullptr);
    for (int i : {1, 2, 3}) queue.push(i);
    EXPECT_EQ(*queue.peek(), isQueue ? 1 : 3);
    EXPECT_EQ(*queue.peekTail(), 3);
    EXPECT_EQ(queue.pop(), isQueue ? 1 : 3);
    EXPECT_EQ(queue.pop(), 2);
    queue.push(4);
    EXPECT_EQ(queue.pop(), isQueue ? 3 : 4);
    EXPECT_FALSE(queue.isEmpty());
    EXPECT_EQ(queue.pop(), isQueue ? 4 : 1);
    EXPECT_TRUE(queue.isEmpty());
  }
}

TEST(HxQueueing, GivesTheHighestPriorityFirst) {
  PriorityQueue<std::string> queue;
  EXPECT_EQ(queue.pop(), std::nullopt);
  EXPECT_EQ(queue.peek(), nullptr);
  for (double priority : {1.0, 2.0, 3.5, -1.0, 4.0, 2.0})
    queue.push(priority, std::to_string(priority));
  for (double priority : {4.0, 3.5, 2.0}) {
    EXPECT_THAT(*queue.peek(), Pair(priority, std::to_string(priority)));
    EXPECT_THAT(queue.pop(), testing::Optional(Pair(priority, std::to_string(priority))));
  }
  queue.push(10, "ten");
  EXPECT_EQ(queue.pop()->second, "ten");
  for (double priority : {2.0, 1.0, -1.0}) EXPECT_EQ(queue.pop()->first, priority);
  EXPECT_TRUE(queue.isEmpty());
}

TEST(HxQueueing, HoldsNothingThatWasTakenOut) {
  Queue<std::shared_ptr<int>> queue;
  PriorityQueue<std::shared_ptr<int>> byPriority;
  auto value = std::make_shared<int>(1);
  queue.push(value);
  byPriority.push(1, value);
  EXPECT_EQ(value.use_count(), 3);
  queue.pop();
  byPriority.pop();
  EXPECT_EQ(value.use_count(), 1);
}

}  // namespace
}  // namespace talvo::HxQueueing
