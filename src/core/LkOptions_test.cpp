#include "core/LkOptions.h"

#include <gtest/gtest.h>

#include "testing/ErrorOf.h"

namespace talvo {
namespace {

using Options = LkOptions<"a | b |c| long name">;

// Options that are written in the code are checked by the compiler.
static_assert(Options("a | c").has("a"));
static_assert(!Options(" |a||c ").has("b"));
static_assert(!Options("").has("a"));
static_assert(Options("a | long").exactlyOneOf("a | b | c") == "a");

TEST(LkOptionsTest, RefusesWhatDoesNotFit) {
  EXPECT_EQ(errorOf([] { Options::parse("a | A"); }), "Invalid option: A");
  EXPECT_EQ(errorOf([] { Options::parse("a\tb"); }), "Invalid option: a\tb");
  EXPECT_EQ(errorOf([] { Options("a | b").exactlyOneOf("a | b | c"); }),
            "Options table has both key a and key b");
  EXPECT_EQ(errorOf([] { Options("long").exactlyOneOf("a | b"); }),
            "Options table did not have any of the specified options");
  EXPECT_EQ(errorOf([] { Options("a").exactlyOneOf(" | "); }),
            "Allowed set for LkOptions.exactlyOneOf should not be empty");
}

}  // namespace
}  // namespace talvo
