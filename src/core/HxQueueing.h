#pragma once

// Queues of waiting work:
//
//   auto jobs = HxQueueing::makeQueue<Job>();     // returns the oldest first
//   auto edits = HxQueueing::makeStack<Edit>();   // returns the newest first
//   jobs.push(job);
//
// Both have the same type, so the code that empties one doesn't depend on the order.

#include <algorithm>
#include <deque>
#include <optional>
#include <utility>
#include <vector>

namespace talvo::HxQueueing {

enum class Order : bool { oldestFirst, newestFirst };

template <class T>
class Queue {
 public:
  explicit Queue(Order order = Order::oldestFirst) : order_(order) {}

  void push(T value) { values_.push_back(std::move(value)); }
  /// Removes and returns the next value; std::nullopt if the queue is empty.
  std::optional<T> pop() {
    if (values_.empty()) return std::nullopt;
    bool oldest = order_ == Order::oldestFirst;
    std::optional<T> next(std::move(oldest ? values_.front() : values_.back()));
    oldest ? values_.pop_front() : values_.pop_back();
    return next;
  }
  /// Returns the value that `pop` would remove; null if the queue is empty.
  const T* peek() const {
    if (values_.empty()) return nullptr;
    return order_ == Order::oldestFirst ? &values_.front() : &values_.back();
  }
  /// Returns the value that was pushed last; null if the queue is empty.
  const T* peekTail() const { return values_.empty() ? nullptr : &values_.back(); }
  bool isEmpty() const { return values_.empty(); }

 private:
  std::deque<T> values_;
  Order order_;
};

/// A queue that returns the value with the highest priority first. Values of equal priority come in
/// no particular order.
template <class T>
class PriorityQueue {
 public:
  using Entry = std::pair<double, T>;

  void push(double priority, T value) {
    entries_.emplace_back(priority, std::move(value));
    std::ranges::push_heap(entries_, {}, &Entry::first);
  }
  std::optional<Entry> pop() {
    if (entries_.empty()) return std::nullopt;
    std::ranges::pop_heap(entries_, {}, &Entry::first);
    std::optional<Entry> next(std::move(entries_.back()));
    entries_.pop_back();
    return next;
  }
  const Entry* peek() const { return entries_.empty() ? nullptr : &entries_.front(); }
  bool isEmpty() const { return entries_.empty(); }

 private:
  std::vector<Entry> entries_;  // a binary heap
};

template <class T>
Queue<T> makeQueue() {
  return Queue<T>(Order::oldestFirst);
}
template <class T>
Queue<T> makeStack() {
  return Queue<T>(Order::newestFirst);
}
template <class T>
PriorityQueue<T> makePriorityQueue() {
  return {};
}

}  // namespace talvo::HxQueueing
