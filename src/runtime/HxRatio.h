#pragma once

// Exact reckoning with ratios of two whole numbers, which are lists of a numerator and a
// denominator: the durations of videos are kept so. Results are in lowest terms, and the numerator
// has the sign.
//
// Raises an Error for a list of other things, a denominator of zero, and a result whose numbers are
// too large to be stored exactly (beyond 2^53).

#include "core/Table.h"

namespace talvo::HxRatio {

Table reduce(const Table& ratio);
Table add(const Table& a, const Table& b);
Table multiply(const Table& a, const Table& b);

}  // namespace talvo::HxRatio
