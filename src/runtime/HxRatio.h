#pragma once

// Exact calculation with ratios of whole numbers, such as the durations of videos. A ratio is a
// list of its numerator and denominator. Results are in lowest terms, with the sign in the
// numerator.
//
// All functions raise an Error if a ratio isn't a list of two whole numbers, if a denominator is
// zero, or if the result's numbers are too large to be stored exactly (beyond 2^53).

#include "core/Table.h"

namespace talvo::HxRatio {

Table reduce(const Table& ratio);
Table add(const Table& a, const Table& b);
Table multiply(const Table& a, const Table& b);

}  // namespace talvo::HxRatio
