/*
 * Compares and copies tables that may be nested, shared or circular, and builds sets and follows
 * keys. A comparison walks two tables in step and carries the path of keys along, so that it can
 * name the place where they differ. A copy remembers tables by their identity, so that sharing and
 * cycles come out the same. Both limit the depth, but a comparison then returns false, while a
 * copy raises an Error.
 */
#include "core/LkTableUtils.h"

#include <unordered_map>

#include "core/Error.h"
#include "core/HxUnknown.h"
#include "core/Universe.h"

namespace talvo::LkTableUtils {

namespace {

class Comparison {
 public:
  Comparison(int maxDepth, bool trace) : maxDepth_(maxDepth), trace_(trace) {}

  /// The keys that lead to the two values being compared, innermost first.
  struct Path {
    // Points into the stack frame of the enclosing `tablesEqual` call, so a path is valid only
    // while that comparison runs.
    const Path* outer;
    const Value& key;
    std::string toText() const { return (outer ? outer->toText() : "") + ":" + key.toText(); }
  };

  bool equal(const Value& a, const Value& b, int level = 1, const Path* path = nullptr) {
    // For tables, this compares identity. A table thus equals itself even at the depth limit or if
    // it contains itself.
    if (a == b) return true;
    if (!a.isTable() || !b.isTable()) return differ(a, b, path);
    if (level >= maxDepth_) {
      if (trace_) print("exceeded depth limit at key", path);
      return false;
    }
    // With `trace`, each enclosing table adds its own line after the inner difference. The
    // outermost one has no path and adds none.
    return tablesEqual(a.table(), b.table(), level, path) || (path && differ(a, b, path));
  }

 private:
  bool tablesEqual(const Table& a, const Table& b, int level, const Path* path) {
    // Different counts settle the result, but a trace must go on to find the key.
    if (a.count() != b.count() && !trace_) return false;
    // Both tables are iterated in the same order, so equal tables have the same key at each step.
    auto i = a.begin();
    auto j = b.begin();
    for (; i != a.end() && j != b.end(); ++i, ++j) {
      auto [key, left] = *i;
      auto [otherKey, right] = *j;
      if (key != otherKey) break;
      Path inner{path, key};
      if (!equal(left, right, level + 1, &inner)) return false;
    }
    if (i == a.end() && j == b.end()) return true;
    // One of these two keys is missing in the other table. Find out which.
    Value key = i != a.end() && b[(*i).key].isAbsent() ? (*i).key : (*j).key;
    // If the key at `i` also exists in `b`, it comes later there, so the key at `j` is the missing
    // one: for {c} and {b, c}, that is b.
    Path inner{path, key};
    return differ(a[key], b[key], &inner);
  }

  bool differ(const Value& a, const Value& b, const Path* path) const {
    if (trace_)
      print("tables mismatched at key ", path,
            "  left = " + a.toText() + "  right = " + b.toText());
    return false;
  }

  static void print(const char* what, const Path* path, const std::string& values = {}) {
    Universe::current().process().print(what + (path ? path->toText() : "") + values);
  }

  int maxDepth_;
  bool trace_;
};

class Copier {
 public:
  Table copy(const Value& original, int depth = 0) {
    // A table can only occur again if it has more than one reference.
    bool mayComeAgain = original.identity()->references() > 1;
    if (mayComeAgain) {
      auto known = copies_.find(original.identity());
      if (known != copies_.end()) return known->second;
    }
    Table source = original.table();
    // The outermost table has depth 0, so 20 levels use depths 0 to 19. An empty table one level
    // deeper still passes.
    if (depth == kDeepest && !source.empty()) throw Error("Depth limit exceeded for deepCopy.");
    Table result;
    // Must happen before the copy is filled: a table that contains itself then finds its
    // unfinished copy instead of recursing without end.
    if (mayComeAgain) copies_.emplace(original.identity(), result);
    result.reserve(source.length());
    for (auto [key, value] : source) {
      refuseObject(value);
      result.set(key, value.isTable() ? Value(copy(value, depth + 1)) : value);
    }
    return result;
  }

  static void refuseObject(const Value& value) {
    if (value.isObject()) throw Error("deepCopy does not support userdata: " + value.toText());
  }

 private:
  static constexpr int kDeepest = 20;
  std::unordered_map<const Counted*, Table> copies_;
};

void addMember(Table& set, const Value& member) {
  // `false` as its own value would look like a missing member wherever the set is asked for truth.
  set.set(member, member.isTrue() ? member : Value(true));
}

}  // namespace

bool deepEquals(const Value& a, const Value& b, int maxDepth, bool trace) {
  return Comparison(maxDepth, trace).equal(a, b);
}

Value deepCopy(const Value& value) {
  Copier::refuseObject(value);
  return value.isTable() ? Value(Copier().copy(value)) : value;
}

Table mapArrayToSet(const Table& list) {
  Table result;
  for (const Value& element : list.items()) addMember(result, element);
  return result;
}

Table mapArrayToSet(const std::function<Value(const Value&)>& fn, const Table& list) {
  Table result;
  Table seen;
  for (const Value& element : list.items()) {
    // Depends on the order of the kinds. Elements of later kinds, such as tables, are passed to
    // `fn` each time.
    if (element.kind() <= Value::Kind::text) {
      if (!seen[element].isAbsent()) continue;
      seen.set(element, true);
    }
    Value member = fn(element);
    if (!member.isAbsent()) addMember(result, member);
  }
  return result;
}

Value derefOpt(const Value& value, const Value& key) {
  if (value.isTable()) return value.table()[key];
  // Returning the unknown value itself lets a longer chain of keys go on with it.
  return key.isText() && HxUnknown::isUnknown(value) ? value : Value();
}

}  // namespace talvo::LkTableUtils
