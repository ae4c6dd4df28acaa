#pragma once

// Merges the coverage logs of a test run and writes its reports. `scripts/coverage` prepares what
// this reads.

#include <string>
#include <vector>

namespace talvo::HeadlessLoader {

/// Reads files 1 to 3, and writes the others. The arguments are their paths, in this order. A file
/// whose path is missing or "-" isn't written:
///
///   1  the symbols file (LuaCoverage.h)
///   2  a list of the files that the reports are about, one a line
///   3  a list of the logs
///   4  all logs, merged into one
///   5  a report for programs, in JSON
///   6  a summary, in HTML
///   7  a folder for the treemap, treemap.js, and a page for each file
///
/// `toolkit` is a path with "/build" in it. The part before that is the root of the sources, and
/// files in the root's folder "zorva" are named relative to this folder. Raises an Error if a file
/// can't be read or written.
void run(const std::vector<std::string>& arguments, std::string_view toolkit);

}  // namespace talvo::HeadlessLoader
