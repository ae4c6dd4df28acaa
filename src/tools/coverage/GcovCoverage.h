#pragma once

// Turns what gcov counts of the app's C++ into a coverage log and its symbols.

#include <string>

namespace talvo::GcovCoverage {

struct Paths {
  std::string gcov;  ///< what `llvm-cov gcov -t` printed
  std::string
      sources;  ///< a list of the files to tell about, one a line; scripts may be among them
  // These are written.
  std::string symbols;
  std::string log;
};
/// In the symbols a source file is a chunk with one base. Each script is a chunk too; what ran of
/// it stands in logs of its own. Raises an Error when a file can't be read or written.
void convert(const Paths& paths);

}  // namespace talvo::GcovCoverage
