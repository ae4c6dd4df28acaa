/*
 * Shrinks values that travel between two sides: a long list in a record is replaced by its
 * difference from the same list in the value before, and rebuilt on arrival. Both sides keep the
 * last value and a count, and step them once per value, so leaveOut and putBack must see the same
 * values in the same order. Difference makes the parts on one side and replays them on the other
 * against the remembered list.
 */
#include "bridge/LongLists.h"

#include <vector>

#include "core/Error.h"
#include "core/LkTableUtils.h"

namespace talvo {

namespace {

/// The items of a long list in that field; else none.
Args longListIn(const Value& record, const Value& field) {
  const Value list = LkTableUtils::derefOpt(record, field);
  if (!list.isTable() || list.table().length() < LongLists::kLong) return {};
  // A list whose length differs from its count is treated as none, so it travels whole.
  return list.table().length() == list.table().count() ? list.table().items() : Args();
}

/// A list as parts of the one before, and new items.
class Difference {
 public:
  // From [a, b, c] to [a, x, c], parts becomes 1, 1, 0, 1, 3, 1 and added becomes [x]: one item
  // from place 1, one new item, one from place 3. Items gone from the old list get no part.
  Difference(Args before, Args now) : before_(before), now_(now), patience_(now.size()) {
    size_t old = 0, next = 0;
    while (next < now.size()) {
      size_t same = 0;
      while (isSame(old + same, next + same)) same++;
      addPart(old + 1, same);
      old += same;
      next += same;
      const auto [gone, come] = untilSame(old, next);
      addPart(0, come);
      for (const Value& item : Args(now.begin() + next, come)) added_.append(item);
      old += gone;
      next += come;
    }
  }
  Table toTable() const { return {{"parts", parts_}, {"added", added_}}; }

  static Table apply(Args before, const Table& difference) {
    const Args parts = difference["parts"].table().items();
    Args added = difference["added"].table().items();
    std::vector<Value> items;
    for (size_t i = 0; i < parts.size(); i += 2) {
      const auto first = static_cast<size_t>(parts[i].number());
      const auto count = static_cast<size_t>(parts[i + 1].number());
      // New items are used up in order: a part that begins at 0 takes the next count of them and
      // moves added past them.
      const Args from =
          first > 0 ? before.from(first - 1) : std::exchange(added, added.from(count));
      items.insert(items.end(), from.begin(), from.begin() + count);
    }
    return Table::takeList(items);
  }

 private:
  bool isSame(size_t old, size_t next) const {
    return old < before_.size() && next < now_.size() &&
           LkTableUtils::deepEquals(before_[old], now_[next]);
  }
  /// Where the part begins in the list before, from 1; or 0 for the next of the new items.
  void addPart(size_t first, size_t count) {
    if (count == 0) return;
    parts_.append(first);
    parts_.append(count);
  }
  /// How many items have gone, and how many have come, before the lists go on alike.
  std::pair<size_t, size_t> untilSame(size_t old, size_t next) {
    // All searches of one Difference share patience_. Once it is used up, the rest of the list
    // counts as new, which gives the same result but sends more.
    for (size_t count = 1; next + count <= now_.size() && patience_ > 0; count++, patience_--) {
      if (isSame(old, next + count)) return {0, count};
      if (isSame(old + count, next)) return {count, 0};
      if (isSame(old + count, next + count)) return {count, count};
    }
    return {0, now_.size() - next};
  }

  const Args before_, now_;
  size_t patience_;  // a list in another order isn't worth a long search
  Table parts_, added_;
};

}  // namespace

Values LongLists::leaveOut(Args now) {
  Table differences;
  if (now[0].isTable())
    for (auto [field, value] : now[0].table()) {
      const Args before = longListIn(last_, field), items = longListIn(now[0], field);
      if (!before.empty() && !items.empty())
        differences.set(field, Difference(before, items).toTable());
    }
  Values sent{Value()};
  if (differences.empty()) {
    sent.append(now);
  } else {
    // A copy, since now[0] is remembered below with its lists complete.
    Table rest = now[0].table().copy();
    for (auto [field, difference] : differences) rest.set(field, {});
    // count_ doesn't include this value yet, so the third value says that it is behind 2.
    sent = {Table{{"behind", count_}, {"differences", differences}}, rest};
    sent.append(now.from(1));
  }
  remember(now[0]);
  return sent;
}

Values LongLists::putBack(Args sent) {
  Values now(sent.from(1));
  if (sent[0].isTable()) {
    // The places in the parts fit only the list they were made from, so this check has to come
    // before they are applied.
    if (sent[0].table()["behind"] != count_)
      throw Error("A part of the model's value is missing, since the one before can't travel");
    Table record = sent[1].table().copy();
    for (auto [field, difference] : sent[0].table()["differences"].table())
      record.set(field, Difference::apply(longListIn(last_, field), difference.table()));
    now = {record};
    now.append(sent.from(2));
  }
  remember(now[0]);
  return now;
}

void LongLists::remember(const Value& value) {
  last_ = value;
  count_++;
}

}  // namespace talvo
