/*
 * Turns a value into its difference from the one before, and back. `encode` compares the long
 * lists in its fields with those of `last_` and sends the positions of the changes and the new
 * items; `decode` applies these to the lists that it kept. Each side counts the values in
 * `count_`, so the encoded values have to be decoded once each and in order.
 */
#include "bridge/DeltaCodec.h"

#include "core/Error.h"
#include "core/ListChanges.h"
#include "core/LkTableUtils.h"

namespace talvo {

namespace {

/// The items of the list in a field of the record. Empty if the list is short or has gaps.
Args longListIn(const Value& record, const Value& field) {
  const Value list = LkTableUtils::derefOpt(record, field);
  if (!list.isTable() || list.table().length() < DeltaCodec::kLong) return {};
  return list.table().length() == list.table().count() ? list.table().items() : Args();
}

/// Describes how a list has changed: the positions of the changes, and the new items.
Table differenceOf(Args before, Args now) {
  // Each change gives three numbers: its position in the old list, how many items go, and how many
  // come. So 4, 1, 2 replaces one item at 4 by the next two of `added`.
  Table positions, added;
  for (const ListChange& change :
       listChanges(before.size(), now.size(), [&](size_t old, size_t next) {
         return LkTableUtils::deepEquals(before[old], now[next]);
       })) {
    for (size_t number : {change.old, change.gone, change.come}) positions.append(number);
    for (const Value& item : Args(now.begin() + change.next, change.come)) added.append(item);
  }
  return {{"places", positions}, {"added", added}};
}

void apply(Table& list, const Table& difference) {
  const Args positions = difference["places"].table().items();
  Args added = difference["added"].table().items();
  std::vector<Splice> changes;
  for (size_t i = 0; i < positions.size(); i += 3) {
    auto number = [&](size_t j) { return static_cast<size_t>(positions[i + j].number()); };
    changes.push_back({number(0), number(1), {added.begin(), number(2)}});
    added = added.from(number(2));
  }
  list.splice(changes);
}

/// Whether the caller has the only reference to the table.
bool isOwn(const Value& table) { return table.isTable() && table.identity()->references() == 1; }

}  // namespace

Values DeltaCodec::encode(Args now) {
  Table differences;
  if (now[0].isTable())
    for (auto [field, value] : now[0].table()) {
      const Args before = longListIn(last_, field), items = longListIn(now[0], field);
      if (!before.empty() && !items.empty()) differences.set(field, differenceOf(before, items));
    }
  Values sent{Value()};
  if (differences.empty()) {
    sent.append(now);
  } else {
    // A copy, because the caller's record is remembered with its lists for the next comparison.
    Table others = now[0].table().copy();
    for (auto [field, difference] : differences) others.set(field, {});
    sent = {Table{{"behind", count_}, {"differences", differences}}, others};
    sent.append(now.from(1));
  }
  remember(now[0]);
  return sent;
}

Values DeltaCodec::decode(Args sent) {
  Values now(sent.from(1));
  Table differences;
  if (sent[0].isTable()) {
    if (sent[0].table()["behind"] != count_)
      throw Error("A part of the model's value is missing, since the one before can't travel");
    differences = sent[0].table()["differences"].table();
    Table record = sent[1].table().copy();
    for (auto [field, difference] : differences)
      record.set(field, listAfter(field, difference.table()));
    now = {record};
    now.append(sent.from(2));
  }
  // Has to come before `remember` replaces `last_`. After a value without differences, nothing
  // leads from the older lists to the last ones, so they aren't kept.
  older_ = differences.empty() ? Value() : last_;
  differences_ = differences;
  remember(now[0]);
  return now;
}

Table DeltaCodec::listAfter(const Value& field, const Table& difference) const {
  const Value& missed = differences_[field];
  // The older list lacks two differences, the last one and this one, and takes both in place. This
  // needs the sole reference to the record and to the list, as others may hold either. Otherwise a
  // copy of the last list takes just this one.
  const bool isFree = missed.isTable() && isOwn(older_) && isOwn(older_.table()[field]);
  Table list = isFree ? older_.table()[field].table() : last_.table()[field].table().copy();
  if (isFree) apply(list, missed.table());
  apply(list, difference);
  return list;
}

void DeltaCodec::remember(const Value& value) {
  last_ = value;
  count_++;
}

}  // namespace talvo
