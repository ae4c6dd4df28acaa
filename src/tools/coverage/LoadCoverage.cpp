#include "tools/coverage/LoadCoverage.h"

#include <charconv>
#include <ranges>

#include "platform/Files.h"

namespace talvo {

namespace {

/// Removes a number, and the character `end` after it, from the beginning of the text. Returns
/// false if they aren't there.
template <class T>
bool readNumber(std::string_view& text, T& number, char end = 0) {
  auto [rest, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || text[0] == '-') return false;
  text.remove_prefix(rest - text.data());
  if (end == 0) return true;
  if (!text.starts_with(end)) return false;
  text.remove_prefix(1);
  return true;
}

class Reader {
 public:
  using Mode = CoverageResults::Mode;

  void read(std::string_view line) {
    if (results.mode() != Mode::line && readInstruction(line)) return;
    if (results.mode() != Mode::instruction) readLine(line);
  }
  CoverageResults results;

 private:
  bool readInstruction(std::string_view text) {
    int64_t hash;
    int base, offset;
    if (!readNumber(text, hash, ':') || !readNumber(text, base, '+') || !readNumber(text, offset))
      return false;
    results.instructions[offset][hash].insert(base);
    return true;
  }

  void readLine(std::string_view text) {
    const size_t end = text.find_first_of(":#");
    int line;
    std::string_view number = end == text.npos ? "" : text.substr(end + 1);
    if (number.empty() || text[end] == '#' || !readNumber(number, line)) {
      file_.clear();
      return;
    }
    if (end > 0) file_ = text.substr(0, end);
    if (!file_.empty()) results.lines[line][file_] = 1;
  }

  std::string file_;
};

}  // namespace

CoverageResults LoadCoverage::loadCoverageFile(
    const std::string& path, const CoverageProgress& progress,
    const std::function<void(const std::function<void()>& report)>& perLine) {
  const SharedBytes bytes = Files::current().map(path);
  Reader reader;
  size_t done = 0;
  const auto report = [&] {
    if (progress) progress(done, bytes.view().size());
  };
  for (auto line : std::views::split(bytes.view(), '\n')) {
    reader.read({line.begin(), line.end()});
    done = std::min(done + line.size() + 1, bytes.view().size());
    if (perLine) perLine(report);
  }
  report();
  return std::move(reader.results);
}

}  // namespace talvo
