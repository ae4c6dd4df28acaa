#pragma once

// Converts the output of gcov, the coverage of the app's C++, to the files that the other coverage
// tools read: a coverage log and its symbols file (LuaCoverage.h).

#include <string>

namespace talvo::GcovCoverage {

struct Paths {
  std::string gcov;     ///< what `llvm-cov gcov -t` printed
  std::string sources;  ///< a list of the files to report on, one per line; some may be scripts
  // Output files.
  std::string symbols;
  std::string log;
};
/// Reads gcov's output, and writes the coverage log and the symbols file. In the symbols file, each
/// source file is a chunk with one base. Scripts are listed there too, but their coverage is in
/// logs of their own. Raises an Error if a file can't be read or written.
void convert(const Paths& paths);

}  // namespace talvo::GcovCoverage
