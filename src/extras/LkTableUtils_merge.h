#pragma once

// Three-way merge of any values; documents have their own (docstore/slots/HxTableMerge.h). It
// combines two versions of a value that were both made from a common base. What only one side
// changed, added or deleted wins; what both did alike is taken once; what contradicts raises an
// Error. Tables are merged key by key, at every level, unless the caller has some merged as a
// whole.
//
//   merge(base, mine, theirs, [](const Path& path, auto&...) -> Algorithm {
//     return path.back() == "position" ? atomic : dictionary;
//   });

#include <functional>
#include <vector>

#include "core/Table.h"

namespace talvo::LkTableUtils {

/// The keys from the top down to the values that are being merged.
using Path = std::vector<Value>;

/// Merges the values under one key, which the caller has added to the path.
using ValueMerge =
    std::function<Value(Path& path, const Value& base, const Value& a, const Value& b)>;
/// Merges three tables; an absent result leaves their key out.
using Algorithm = std::function<Value(Path& path, const Value& base, const Value& a, const Value& b,
                                      const ValueMerge& valueMerge)>;
/// Says how the three tables at that path are merged.
using Chooser =
    std::function<Algorithm(const Path& path, const Value& base, const Value& a, const Value& b)>;

Value dictionary(Path& path, const Value& base, const Value& a, const Value& b,
                 const ValueMerge& valueMerge);
Value atomic(Path& path, const Value& base, const Value& a, const Value& b,
             const ValueMerge& valueMerge);

/// The merged value, which shares no table with the three.
Value merge(const Value& base, const Value& a, const Value& b,
            const Chooser& getMergeAlgorithm = nullptr);

}  // namespace talvo::LkTableUtils
