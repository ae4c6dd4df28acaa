/*
 * Compares formatted text with expected results, including padding, rounding and missing values,
 * and checks which formats and values raise an Error.
 */
#include "core/Format.h"

#include <gtest/gtest.h>

#include "core/Error.h"
#include "core/Table.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using FormatTest = sim::Simulated;

TEST_F(FormatTest, FillsDirectives) {
  constexpr double kPi = 3.14159265358979;
  // In the %2.1f case 99.96 rounds to 100.0, which is longer than the width of 2: a width pads but
  // never cuts.
  const std::pair<std::string, std::string> cases[] = {
      {formatText("plain"), "plain"},
      {formatText("%d %% of %s", 50, "all"), "50 % of all"},
      {formatText("%s %s %s %s", 0.1, true, Value(), Table()), "0.1 true nil table"},
      {formatText("this should say nil: %s"), "this should say nil: nil"},
      {formatText("[%3d] [%03d] [%-3d] [% 5d] [%.2d]", 7, -7, 7, 7, 7),
       "[  7] [-07] [7  ] [    7] [07]"},
      {formatText("%d %d %d", 2.9, -0.5, 1e15), "2 0 1000000000000000"},
      {formatText("%f %.5f %06.3f %8.0f %2.1f%%", 1.5, kPi, kPi, 2.5, 99.96),
       "1.500000 3.14159 03.142        2 100.0%"},
      {formatText("%g %.14g %g", 1e-5, 1.0 / 3, 1e300), "1e-05 0.33333333333333 1e+300"},
      {formatText("[%5s] [%-5s] [%.2s]", "abc", "abc", "abc"), "[  abc] [abc  ] [ab]"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(text, expected);
}

TEST_F(FormatTest, RefusesWhatDoesNotFit) {
  EXPECT_THROW(formatText("%d", "2"), Error);
  EXPECT_THROW(formatText("%d"), Error);
  // 1e300 is a whole number, but too large for int64_t.
  EXPECT_THROW(formatText("%d", 1e300), Error);
  // The format ends before the directive has a letter.
  EXPECT_THROW(formatText("100%"), Error);
  EXPECT_THROW(formatText("%n", 1), Error);
  // The widest width allowed is 99.
  EXPECT_THROW(formatText("%100s", 1), Error);
}

}  // namespace
}  // namespace talvo
