/*
 * Merges two versions of a value by going down from the top, table by table. `merge` starts with
 * an empty path; `values` settles what at most one side has changed and hands tables to an
 * algorithm, which may return to `values` through `valueMerge` for the single keys. They share one
 * path, which names the key in errors and limits the depth.
 */
#include "extras/LkTableUtils_merge.h"

#include "core/Error.h"
#include "core/Format.h"
#include "core/LkTableUtils.h"
#include "core/NestingLimit.h"

namespace talvo::LkTableUtils {

namespace {

std::string pathText(const Path& path) { return path.empty() ? "< none >" : path.back().toText(); }

class Merge {
 public:
  explicit Merge(const Chooser& getMergeAlgorithm) : getMergeAlgorithm_(getMergeAlgorithm) {}

  Value values(Path& path, const Value& base, const Value& a, const Value& b) {
    if (path.size() > kDeepestNesting) throw Error("Tables are nested too deeply to be merged");
    // Tables are equal here only if they are the same table. Others with equal contents go on to
    // `tables`.
    if (a == b) return deepCopy(a);
    if (base == a) return deepCopy(b);
    if (base == b) return deepCopy(a);
    if (a.isTable() && b.isTable()) return tables(path, orEmpty(base), a, b);
    if (base.isTable() && (a.isTable() || b.isTable())) {
      const Value& other = a.isTable() ? b : a;
      // An unchanged table gives way to the other side's value; a changed one raises an Error.
      if (!other.isAbsent()) return atomic(path, base, a, b, nullptr);
      // One version has deleted the table. What the other has added to it is kept.
      Value merged = tables(path, base, orEmpty(a), orEmpty(b));
      // With base {old: 1}, one side deleted and the other {old: 1, new: 2}, {new: 2} remains. If
      // nothing remains, the table counts as deleted.
      return merged.isTable() && merged.table().empty() ? Value() : merged;
    }
    throw Error(formatText("Types do not support recursive merge %s -> %s and %s for path: %s",
                           base.kindName(), a.kindName(), b.kindName(), pathText(path)));
  }

 private:
  static Value orEmpty(const Value& value) { return value.isTable() ? value : Value(Table()); }

  Value tables(Path& path, const Value& base, const Value& a, const Value& b) {
    // No chooser, or one that returns null, means `dictionary`.
    Algorithm algorithm = getMergeAlgorithm_ ? getMergeAlgorithm_(path, base, a, b) : nullptr;
    if (!algorithm) algorithm = dictionary;
    return algorithm(path, base, a, b, [this](auto&... arguments) { return values(arguments...); });
  }

  const Chooser& getMergeAlgorithm_;
};

}  // namespace

Value dictionary(Path& path, const Value& base, const Value& a, const Value& b,
                 const ValueMerge& valueMerge) {
  Table merged;
  auto mergeKey = [&](const Value& key) {
    path.push_back(key);
    merged.set(key, valueMerge(path, base.table()[key], a.table()[key], b.table()[key]));
    path.pop_back();
  };
  // A key that just the base has was deleted by both sides, so it isn't visited.
  for (auto [key, value] : a.table()) mergeKey(key);
  for (auto [key, value] : b.table())
    if (a.table()[key].isAbsent()) mergeKey(key);
  return merged;
}

Value atomic(Path& path, const Value& base, const Value& a, const Value& b, const ValueMerge&) {
  if (deepEquals(a, b) || deepEquals(base, b)) return deepCopy(a);
  if (deepEquals(base, a)) return deepCopy(b);
  throw Error("Atomic merge failed for key: " + pathText(path));
}

Value merge(const Value& base, const Value& a, const Value& b, const Chooser& getMergeAlgorithm) {
  Path path;
  return Merge(getMergeAlgorithm).values(path, base, a, b);
}

}  // namespace talvo::LkTableUtils
