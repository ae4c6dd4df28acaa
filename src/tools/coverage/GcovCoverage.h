#pragma once

// Converts the coverage of the app's C++, as gcov prints it, to a coverage log and its symbols
// file.

#include <string>

namespace talvo::GcovCoverage {

struct Paths {
  std::string gcov;     ///< what `llvm-cov gcov -t` printed
  std::string sources;  ///< a list of the files to report on, one per line; some may be scripts
  // Output files.
  std::string symbols;
  std::string log;
};
/// Writes the symbols file and the log. In the symbols, each source file is a chunk with one base.
/// Scripts are chunks too, but their coverage is in separate logs. Raises an Error if a file can't
/// be read or written.
void convert(const Paths& paths);

}  // namespace talvo::GcovCoverage
