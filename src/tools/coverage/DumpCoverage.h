#pragma once

// Coverage logs: text files that say which lines ran, written by each thread of a test run and read
// once it is over (LoadCoverage.h). A record is a line:
//
//   Album.lua:12       a line of a file
//   :13                one more of the same file
//   9000:1+7           an instruction: the chunk's hash, base and offset
//
// A log holds records of one kind. Each says only that something ran, not how often.

#include "core/Outcome.h"
#include "tools/coverage/LuaCoverage.h"

namespace talvo {

class ModuleRegistry;

namespace DumpCoverage {

/// Collects lines, and writes them to a file when `close` is called. It writes all or none, since a
/// record that is cut off would name another line. `close` returns an error if the file can't be
/// written, or if the lines are to follow those of a file that can't be read.
struct FileWriter {
  std::function<void(std::string_view line)> write;
  std::function<Outcome()> close;
};
/// Returns a writer that adds its lines to the end of the file, or replaces what the file holds.
FileWriter fileWriter(const std::string& path, bool append);

/// Calls `write` with the record of each line that ran.
void printLineCoverageData(const FileCoverage& coverage,
                           const std::function<void(std::string_view record)>& write);
/// Writes the coverage of files to a log, replacing what the log held. Returns an error if it can't
/// be written.
Outcome writeCoverageLog(const std::string& path, const FileCoverage& coverage);
/// Adds a thread's coverage to the end of a log. Before the coverage, it writes the line `header`,
/// unless this is empty. The header has to begin with "#". Writes nothing if coverage is off.
/// Returns an error if the log can't be written.
Outcome updateCoverageLog(const CoverageResults& results, const std::string& path,
                          std::string_view header = {});

}  // namespace DumpCoverage

namespace SetupCoverage {

/// Writes the calling thread's coverage to a new log in the folder.
Outcome dumpCoverage(const std::string& folder);

/// From then on, each new thread calls `dumpCoverage` when it receives the message
/// "DEBUG_dumpCoverageP" or "DEBUG_dumpCoverage", whose argument is the folder.
void addTo(ModuleRegistry& registry);

}  // namespace SetupCoverage

}  // namespace talvo
