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

/// Takes lines, and writes them when it is closed: all or none, since a record that is cut off
/// would name another line. Closing gives the reason when that fails, or when the lines should
/// stand behind others that can't be read.
struct FileWriter {
  std::function<void(std::string_view line)> write;
  std::function<Outcome()> close;
};
/// The lines go to the end of the file, or take the place of all that it holds.
FileWriter fileWriter(const std::string& path, bool append);

void printLineCoverageData(const FileCoverage& coverage,
                           const std::function<void(std::string_view record)>& write);
/// Replaces what the file held. These give the reason when it can't be written.
Outcome writeCoverageLog(const std::string& path, const FileCoverage& coverage);
/// Adds what a collector holds to the end of the file, behind a header line if one is given (it
/// begins with "#"); makes none when coverage is off.
Outcome updateCoverageLog(const CoverageResults& results, const std::string& path,
                          std::string_view header = {});

}  // namespace DumpCoverage

namespace SetupCoverage {

/// Writes what the calling thread has counted into a new log in the folder.
Outcome dumpCoverage(const std::string& folder);

/// From then on, each thread that begins does so when it is asked "DEBUG_dumpCoverageP" or
/// "DEBUG_dumpCoverage", with the folder.
void addTo(ModuleRegistry& registry);

}  // namespace SetupCoverage

}  // namespace talvo
