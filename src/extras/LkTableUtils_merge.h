#pragma once

// Three-way merge of any values. (Documents have their own, see docstore/slots/HxTableMerge.h.) It
// combines two versions of a value that have a common base. What only one version has changed,
// added or deleted is taken over, and so is a change that both have made. Contradicting changes
// raise an Error. If one version has deleted a table, what the other has added to it is kept.
// Tables are merged key by key, at every level, unless the caller chooses another algorithm for
// them.
//
//   merge(base, mine, theirs, [](const Path& path, auto&...) -> Algorithm {
//     return !path.empty() && path.back() == "position" ? atomic : dictionary;
//   });

#include <functional>
#include <vector>

#include "core/Table.h"

namespace talvo::LkTableUtils {

/// The keys that lead from the top to the values that are being merged. Empty at the top.
using Path = std::vector<Value>;

/// A function that merges the three values of one key. The caller has added this key to `path`.
using ValueMerge =
    std::function<Value(Path& path, const Value& base, const Value& a, const Value& b)>;
/// A function that merges three tables. If the result is absent, the table is left out of the one
/// that contains it.
using Algorithm = std::function<Value(Path& path, const Value& base, const Value& a, const Value& b,
                                      const ValueMerge& valueMerge)>;
/// A function that chooses the algorithm for merging the three tables at this path.
using Chooser =
    std::function<Algorithm(const Path& path, const Value& base, const Value& a, const Value& b)>;

/// Merges tables key by key. This is the default.
Value dictionary(Path& path, const Value& base, const Value& a, const Value& b,
                 const ValueMerge& valueMerge);
/// Treats each table as a single value. Raises an Error if both versions have changed it
/// differently.
Value atomic(Path& path, const Value& base, const Value& a, const Value& b,
             const ValueMerge& valueMerge);

/// Returns the merged value. It doesn't share any tables with the arguments.
Value merge(const Value& base, const Value& a, const Value& b,
            const Chooser& getMergeAlgorithm = nullptr);

}  // namespace talvo::LkTableUtils
