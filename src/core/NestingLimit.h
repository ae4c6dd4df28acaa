#pragma once

namespace talvo {

/// How many levels of tables a value may have in a message between threads, in JSON and in scripts.
/// A table that contains itself exceeds this limit too.
inline constexpr int kDeepestNesting = 100;

}  // namespace talvo
