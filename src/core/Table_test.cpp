#include "core/Table.h"

#include <cmath>
#include <ctime>
#include <map>
#include <numeric>
#include <random>

#include "core/Error.h"
#include "core/Format.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct TableTest : sim::Simulated {};

std::string keysOf(const Table& table) {
  std::string keys;
  for (auto [key, value] : table)
    keys += (key.isText() ? "'" + key.toText() + "'" : key.toText()) + " ";
  return keys;
}

TEST_F(TableTest, IteratesInOneFixedOrder) {
  Table table;
  const Value keys[] = {"b",       2,
                        "1",       true,
                        "",        10,
                        1.5,       "a longer text as a key",
                        1,         false,
                        "ab",      INFINITY,
                        -3,        "a longer text as a keY",
                        3,         "a",
                        -INFINITY, 0,
                        "B",       "\xc3"};
  for (const Value& key : keys) table.set(key, 1);
  EXPECT_EQ(keysOf(table),
            "false true -inf -3 0 1 1.5 2 3 10 inf '' '1' 'B' 'a' 'a longer text as a keY' "
            "'a longer text as a key' 'ab' 'b' '\xc3' ");
}

TEST_F(TableTest, AListEndsBeforeItsFirstHole) {
  Table table = Table::list({"a", "b", {}, "d"});
  EXPECT_EQ(table.length(), 2u);
  EXPECT_EQ(table.count(), 3u);
  table.set(3, "c");
  EXPECT_EQ(table.length(), 4u);
  table.set(6, "f");
  table.set(2, {});
  EXPECT_EQ(table.length(), 1u);
  EXPECT_EQ(keysOf(table), "1 3 4 6 ");
  table.set(2, "B");
  table.append("e");
  EXPECT_EQ(table.length(), 6u);
  EXPECT_EQ(table.items()[5], Value("f"));
  for (int i = 6; i > 0; i--) table.set(i, {});
  EXPECT_TRUE(table.empty());
  EXPECT_EQ(keysOf(table), "");
}

TEST_F(TableTest, RefusesKeysThatItCouldNotFindAgain) {
  Table table;
  for (const Value& key : {Value(), Value(NAN), Value(table)}) {
    EXPECT_THROW(table.set(key, 1), Error);
    EXPECT_TRUE(table[key].isAbsent());
  }
  table.set(-0.0, "zero");
  EXPECT_EQ(table[0], Value("zero"));
  EXPECT_FALSE(std::signbit((*table.begin()).key.number()));
}

TEST_F(TableTest, ACopyHasTheSameValuesAndItsOwnKeys) {
  Table inner{{"x", 1}};
  Table table{{"inner", inner}, {1, "a"}, {2, "b"}, {"gone", 1}};
  table.set("gone", {});
  Table copy = table.copy();
  EXPECT_NE(copy, table);
  EXPECT_EQ(copy["inner"], Value(inner));
  copy.set("new", 1);
  copy.append("c");
  EXPECT_EQ(keysOf(table), "1 2 'inner' ");
  EXPECT_EQ(keysOf(copy), "1 2 3 'inner' 'new' ");
}

TEST_F(TableTest, KeysCanBeRemovedDuringIteration) {
  Table table;
  for (int i = 1; i <= 50; i++) {
    table.set(i, i);
    table.set("key" + std::to_string(i), i);
  }
  for (auto [key, value] : table)
    if (static_cast<int>(value.number()) % 7 != 0) table.set(key, {});
  EXPECT_EQ(keysOf(table),
            "7 14 21 28 35 42 49 'key14' 'key21' 'key28' 'key35' 'key42' 'key49' 'key7' ");
}

TEST_F(TableTest, TakesValuesFromWhereTheyAre) {
  for (size_t count : {3, 8, 9, 40, 100}) {
    std::vector<Value> values;
    for (size_t i = 0; i < count; i++) {
      values.emplace_back("a key of some length " + std::to_string(count - i));
      values.emplace_back(i);
    }
    values.insert(values.end(), {"twice", 1, "once", 2, "twice", 3});
    Table record = Table::takeRecord(values);
    EXPECT_EQ(record.count(), count + 2);
    EXPECT_EQ(record["twice"], Value(3));
    EXPECT_EQ(record["a key of some length 1"], Value(count - 1));
    for (const Value& value : values) EXPECT_TRUE(value.isAbsent());
    record.set("twice", {});
    EXPECT_EQ(record.count(), count + 1);
  }
  std::vector<Value> values{"a", {}, "c"};
  EXPECT_EQ(keysOf(Table::takeList(values)), "1 3 ");
}

TEST_F(TableTest, ChangesAListInManyPlacesAtOnce) {
  std::mt19937 random(1);
  auto upTo = [&](size_t most) { return random() % (most + 1); };
  std::vector<Value> expected;
  Table list;
  for (int round = 0; round < 300; round++) {
    std::vector<Value> added, next;
    for (size_t i = 0; i < 50; i++)
      added.emplace_back(formatText("text %d of round %d", static_cast<int>(i), round));
    std::vector<Splice> changes;
    size_t old = 0, used = 0;
    for (size_t i = upTo(4); i > 0; i--) {
      const size_t first = old + upTo(expected.size() - old);
      const size_t removed = upTo(std::min<size_t>(expected.size() - first, 12));
      changes.push_back({first, removed, {&added[used], upTo(10)}});
      next.insert(next.end(), expected.begin() + old, expected.begin() + first);
      next.insert(next.end(), changes.back().added.begin(), changes.back().added.end());
      old = first + removed;
      used += changes.back().added.size();
    }
    next.insert(next.end(), expected.begin() + old, expected.end());
    expected = next;
    list.splice(changes);
    ASSERT_EQ(list.length(), list.count());
    ASSERT_TRUE(std::ranges::equal(list.items(), expected)) << round;
  }
  list.append("behind them");
  EXPECT_EQ(list[expected.size() + 1], Value("behind them"));
}

/// Performs the same operations on a table and on a simple model, and compares the results.
class Model {
 public:
  explicit Model(unsigned seed) : random_(seed) {}

  void step() {
    switch (random_() % 16) {
      case 0:
        return check();
      case 1:
        table_ = table_.copy();
        return;
      case 2:
        entries_[{static_cast<double>(table_.length() + 1), ""}] = next_;
        table_.append(next_++);
        return;
      case 3:
      case 4:
      case 5:
      case 6:
      case 7: {
        Key key = anyKey();
        table_.set(toValue(key), {});
        entries_.erase(key);
        return;
      }
      default: {
        Key key = anyKey();
        table_.set(toValue(key), next_);
        entries_[key] = next_++;
      }
    }
  }

  void check() {
    ASSERT_EQ(table_.count(), entries_.size());
    size_t length = 0;
    while (entries_.contains({static_cast<double>(length + 1), ""})) ++length;
    ASSERT_EQ(table_.length(), length);
    auto expected = entries_.begin();
    for (auto [key, value] : table_) {
      ASSERT_EQ(key, toValue(expected->first));
      ASSERT_EQ(value, Value(expected->second));
      ASSERT_EQ(table_[key], value);
      ++expected;
    }
    for (int i = 0; i < 10; i++) {
      Key key = anyKey();
      auto found = entries_.find(key);
      ASSERT_EQ(table_[toValue(key)], found == entries_.end() ? Value() : Value(found->second));
    }
  }

 private:
  using Key = std::pair<double, std::string>;  // a number, or infinity and a text

  Key anyKey() {
    int number = static_cast<int>(random_() % 60);
    if (number % 3 == 0) return {INFINITY, "k" + std::to_string(number)};
    if (number % 3 == 1) return {INFINITY, "some longer key " + std::to_string(number)};
    return {number / 3 - 2, ""};
  }
  static Value toValue(const Key& key) {
    return key.first == INFINITY ? Value(key.second) : Value(key.first);
  }

  std::mt19937 random_;
  Table table_;
  std::map<Key, int> entries_;
  int next_ = 0;
};

TEST_F(TableTest, AgreesWithASimpleModel) {
  for (unsigned seed = 1; seed <= 200; seed++) {
    SCOPED_TRACE(seed);
    Model model(seed);
    for (int i = 0; i < 300; i++) {
      model.step();
      ASSERT_FALSE(HasFatalFailure());
    }
    model.check();
  }
}

TEST_F(TableTest, ALongChainOfTablesDoesNotEndTheStack) {
  Table table;
  for (int i = 0; i < 1'000'000; i++) table = i % 2 ? Table::list({table}) : Table{{"next", table}};
}

TEST_F(TableTest, ManyKeysInAnyOrderStayFast) {
  std::vector<int> numbers(100'000);
  std::iota(numbers.begin(), numbers.end(), 1);
  std::clock_t start = std::clock();  // CPU time, unaffected by other programs
  auto fillAndEmpty = [&](auto makeKey) {
    Table table;
    for (int number : numbers) table.set(makeKey(number), number);
    ASSERT_EQ(table.count(), numbers.size());
    for (int number : numbers) ASSERT_EQ(table[makeKey(number)], Value(number));
    for (int number : numbers) table.set(makeKey(number), {});
    ASSERT_TRUE(table.empty());
  };
  fillAndEmpty([](int number) { return Value(std::to_string(1'000'000 + number)); });
  std::ranges::reverse(numbers);
  fillAndEmpty([](int number) { return Value(number); });
  std::ranges::shuffle(numbers, std::mt19937(1));
  fillAndEmpty([](int number) { return Value(number); });
  // Takes a few seconds in the slowest build. A naive implementation takes minutes.
  EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 30);
}

}  // namespace
}  // namespace talvo
