#pragma once

// Coverage data: which lines or instructions ran, and how instructions are converted to lines of
// files.
//
// Scripts are counted line by line (ObLuaCoverage.h). The app's C++ is counted in instructions.
// Each is identified by the hash of its chunk (a source file), a base in the chunk, and an offset
// from this base. A symbols file has their lines (GcovCoverage.h).

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>

namespace talvo {

/// For each file, by its name without folders, how often its lines ran.
using FileCoverage = std::map<std::string, std::map<int, int>>;

/// The coverage of one thread or one log. It has either lines or instructions, or neither if
/// coverage is off.
struct CoverageResults {
  enum class Mode : uint8_t { none, instruction, line };

  /// The lines that ran: for each line number, the names of the chunks, and how often they ran this
  /// line.
  std::map<int, std::map<std::string, int>> lines;
  /// The instructions that ran: for each offset, the hashes of the chunks, and the bases from which
  /// this offset was counted.
  std::map<int, std::map<int64_t, std::set<int>>> instructions;

  Mode mode() const {
    return !instructions.empty() ? Mode::instruction : !lines.empty() ? Mode::line : Mode::none;
  }
};

/// Called with the progress of a long operation, so that it can be shown.
using CoverageProgress = std::function<void(size_t done, size_t total)>;

namespace LuaCoverage {

/// The symbols file: on which line each instruction is. It is written when the program is built,
/// and holds archived tables (core/LkTableArchiving.h), one for each chunk:
///
///   { name = "Album.cpp", hash = 9000, { 12, 13, 15 }, { 20, 21 } }
///
/// Here the chunk has two bases, and the second instruction of the first base is on line 13.
/// Offsets of instructions count from 1.
class Symbols {
 public:
  struct Chunk {
    std::string name;
    int64_t hash;
    std::map<int, std::map<int, int>> bases;  ///< for each base, the lines by offset
  };
  /// Reads a symbols file. If two records have the same hash or name, the later one counts.
  /// `progress` is called with the name of each chunk. Raises an Error if the file can't be read.
  static Symbols loadSymbolsFile(
      const std::string& path,
      const std::function<void(const std::string& chunkName)>& progress = {});

  /// Returns the chunk with this name, or null.
  const Chunk* named(const std::string& name) const;
  const std::string& nameOf(int64_t hash) const { return names_.at(hash); }
  /// Returns the line of an instruction, or null if it isn't known.
  const int* lineOf(int64_t hash, int base, int offset) const;

 private:
  std::map<int64_t, std::string> names_;  // by hash
  std::map<std::string, Chunk> chunks_;
};

/// Calls `visit` for each instruction that ran.
void iterateInstructionCoverageData(
    const CoverageResults& results,
    const std::function<void(int64_t hash, int base, int offset)>& visit,
    const CoverageProgress& progress = {});
/// Adds the results to `into`, the coverage of files. Instructions without symbols are skipped,
/// usually with a warning at the console.
void convertCoverageResults(const CoverageResults& results, const Symbols* symbols,
                            FileCoverage& into, const CoverageProgress& progress = {});
/// Like `convertCoverageResults`, for results that have lines. Code that doesn't come from a file
/// is skipped.
void transformCoverageLines(const CoverageResults& results, FileCoverage& into,
                            const CoverageProgress& progress = {});

/// Returns the lines of a file that have code, according to the symbols. Without symbols, compiles
/// the script at `path` to find them. Returns no lines if the script can't be compiled.
std::set<int> computeActiveLines(const Symbols* symbols, const std::string& path,
                                 const std::string& chunkName);

}  // namespace LuaCoverage

}  // namespace talvo
