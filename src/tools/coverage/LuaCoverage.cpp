#include "tools/coverage/LuaCoverage.h"

#include <algorithm>

#include "core/Format.h"
#include "core/LkTableArchiving.h"
#include "core/Universe.h"
#include "platform/Files.h"
#include "tools/lint/CompiledScript.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

void warn(const std::string& message) { Universe::current().process().print("WARN: " + message); }

/// Returns the name of the file that a chunk comes from, or std::nullopt if it doesn't come from a
/// file.
std::optional<std::string> fileOf(const std::string& chunk) {
  auto isPlain = [](unsigned char c) { return c < 128 && std::isalnum(c); };
  if (chunk.find('\n') != chunk.npos) return std::nullopt;
  if (std::ranges::all_of(chunk, isPlain)) return chunk + ".lua";
  if (!CompiledScript::isSourceFile(chunk)) return std::nullopt;
  return chunk.substr(chunk.rfind('/') + 1);
}

void addLines(const FunctionDescription& function, std::set<int>& lines) {
  lines.insert(function.lines.begin(), function.lines.end());
  for (const FunctionDescription& inner : function.functions) addLines(inner, lines);
}

}  // namespace

LuaCoverage::Symbols LuaCoverage::Symbols::loadSymbolsFile(
    const std::string& path, const std::function<void(const std::string& chunkName)>& progress) {
  Symbols symbols;
  const std::string text = Files::current().read(path);
  std::string_view rest = text;
  for (LkTableArchiving::skipComments(rest); !rest.empty(); LkTableArchiving::skipComments(rest)) {
    const Value record = LkTableArchiving::readHandwritten(rest);
    if (!record.isTable() || !record.table()["name"].isText() || !record.table()["hash"].isNumber())
      throw Error(path + " isn't a symbols file");
    Chunk chunk{record.table()["name"].toText(), int64_t(record.table()["hash"].number()), {}};
    for (auto [base, lines] : record.table()) {
      if (!base.isNumber() || !lines.isTable()) continue;
      for (auto [offset, line] : lines.table())
        if (offset.isNumber() && line.isNumber())
          chunk.bases[int(base.number())][int(offset.number())] = int(line.number());
    }
    if (progress) progress(chunk.name);
    symbols.names_[chunk.hash] = chunk.name;
    symbols.chunks_[chunk.name] = std::move(chunk);
  }
  return symbols;
}

const LuaCoverage::Symbols::Chunk* LuaCoverage::Symbols::named(const std::string& name) const {
  auto found = chunks_.find(name);
  return found == chunks_.end() ? nullptr : &found->second;
}

const int* LuaCoverage::Symbols::lineOf(int64_t hash, int base, int offset) const {
  auto chunk = names_.find(hash);
  if (chunk == names_.end()) return nullptr;
  const auto& bases = named(chunk->second)->bases;
  auto offsets = bases.find(base);
  if (offsets == bases.end()) return nullptr;
  auto line = offsets->second.find(offset);
  return line == offsets->second.end() ? nullptr : &line->second;
}

void LuaCoverage::transformCoverageLines(const CoverageResults& results, FileCoverage& into,
                                         const CoverageProgress& progress) {
  std::map<std::string, std::optional<std::string>> files;  // by the name of the chunk
  size_t done = 0;
  for (auto& [line, chunks] : results.lines) {
    if (progress) progress(++done, results.lines.size());
    for (auto& [chunk, count] : chunks) {
      auto known = files.find(chunk);
      if (known == files.end()) known = files.emplace(chunk, fileOf(chunk)).first;
      if (known->second) into[*known->second][line] += count;
    }
  }
}

void LuaCoverage::iterateInstructionCoverageData(
    const CoverageResults& results,
    const std::function<void(int64_t hash, int base, int offset)>& visit,
    const CoverageProgress& progress) {
  size_t done = 0;
  for (auto& [offset, hashes] : results.instructions) {
    if (progress) progress(++done, results.instructions.size());
    for (auto& [hash, bases] : hashes)
      for (int base : bases) visit(hash, base, offset);
  }
}

void LuaCoverage::convertCoverageResults(const CoverageResults& results, const Symbols* symbols,
                                         FileCoverage& into, const CoverageProgress& progress) {
  if (results.mode() != CoverageResults::Mode::instruction)
    return transformCoverageLines(results, into, progress);
  if (!symbols) return warn("Lua symbols file must be loaded for instruction coverage.");

  constexpr int64_t kLastQuietHash = 8192;
  bool isMismatched = false;
  auto place = [&](int64_t hash, int base, int offset) {
    if (const int* line = symbols->lineOf(hash, base, offset)) {
      into[symbols->nameOf(hash)][*line] = 1;
    } else if (hash > kLastQuietHash) {
      warn(formatText("Suspicious instruction coverage entry: %d:%d+%d", double(hash), base,
                      offset));
      isMismatched = true;
    }
  };
  iterateInstructionCoverageData(results, place, progress);
  if (isMismatched) warn("Lua symbols file may be mismatched.");
}

std::set<int> LuaCoverage::computeActiveLines(const Symbols* symbols, const std::string& path,
                                              const std::string& chunkName) {
  std::set<int> lines;
  if (symbols) {
    const Symbols::Chunk* chunk = symbols->named(chunkName);
    if (!chunk) return {};
    for (auto& [_, offsets] : chunk->bases)
      for (int i = 1; offsets.contains(i); i++) lines.insert(offsets.at(i));
    return lines;
  }
  try {
    addLines(CompiledScript::describe({Files::current().read(path), LkPathUtils::leafName(path)}),
             lines);
  } catch (const Error&) {
    return {};  // a script with errors has no lines that run
  }
  return lines;
}

}  // namespace talvo
