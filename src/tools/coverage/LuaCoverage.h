#pragma once

// Which lines ran: what a collector counts, and how that becomes lines of files.
//
// Scripts are counted line by line (ObLuaCoverage.h). The app's C++ is counted in instructions: a
// symbols file tells on which line of which file each of them lies (GcovCoverage.h).

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>

namespace talvo {

/// For each file, by its name without folders, how often its lines ran.
using FileCoverage = std::map<std::string, std::map<int, int>>;

/// What a thread's collector, or a log, holds: lines or instructions, and neither when coverage is
/// off.
struct CoverageResults {
  enum class Mode : uint8_t { none, instruction, line };

  /// By line, how often each chunk ran it.
  std::map<int, std::map<std::string, int>> lines;
  /// By offset, the chunks (by their hash) and the bases in them that ran it.
  std::map<int, std::map<int64_t, std::set<int>>> instructions;

  Mode mode() const {
    return !instructions.empty() ? Mode::instruction : !lines.empty() ? Mode::line : Mode::none;
  }
};

/// Told how far a long work has come, for those who wait.
using CoverageProgress = std::function<void(size_t done, size_t total)>;

namespace LuaCoverage {

/// Where instructions lie: records of chunks, written when the program is built. The file holds
/// archived tables (core/LkTableArchiving.h), one after another:
///
///   { name = "Album.cpp", hash = 9000, { 12, 13, 15 }, { 20, 21 } }
///
/// So the second instruction of the first base lies on line 13. Offsets count from 1 here.
class Symbols {
 public:
  struct Chunk {
    std::string name;
    int64_t hash;
    std::map<int, std::map<int, int>> bases;  ///< by offset, the line
  };
  /// Raises an Error when the file can't be read. Of two records with one hash or name the later
  /// one counts. `progress` is told the name of each chunk.
  static Symbols loadSymbolsFile(
      const std::string& path,
      const std::function<void(const std::string& chunkName)>& progress = {});

  const Chunk* named(const std::string& name) const;
  const std::string& nameOf(int64_t hash) const { return names_.at(hash); }
  /// The line of an instruction, or null.
  const int* lineOf(int64_t hash, int base, int offset) const;

 private:
  std::map<int64_t, std::string> names_;  // by hash
  std::map<std::string, Chunk> chunks_;
};

/// Calls with each instruction that ran.
void iterateInstructionCoverageData(
    const CoverageResults& results,
    const std::function<void(int64_t hash, int base, int offset)>& visit,
    const CoverageProgress& progress = {});
/// Adds the results to the coverage of files. Instructions need symbols; those that the symbols
/// don't know give warnings on the console.
void convertCoverageResults(const CoverageResults& results, const Symbols* symbols,
                            FileCoverage& into, const CoverageProgress& progress = {});
/// The same for lines. Code that doesn't come from a file is left out.
void transformCoverageLines(const CoverageResults& results, FileCoverage& into,
                            const CoverageProgress& progress = {});

/// The lines of a file that can run: as the symbols have it; without symbols, the lines of the
/// script at that path. None when it can't be compiled.
std::set<int> computeActiveLines(const Symbols* symbols, const std::string& path,
                                 const std::string& chunkName);

}  // namespace LuaCoverage

}  // namespace talvo
