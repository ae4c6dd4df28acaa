#include "tools/coverage/FormatCoverage.h"

#include <ranges>

#include "core/Format.h"
#include "platform/Files.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

constexpr std::string_view kOpening =
    R"(<!DOCTYPE HTML PUBLIC "-//W3C//DTD HTML 4.0//EN"><html><head><title>Coverage Example</title>
<meta http-equiv="Content-Type" content="text/html; charset=UTF-8"><style type="text/css">
table { padding: 0; margin: 0; border: 0; border-spacing: 0; border-collapse: collapse; font-size: 8pt; }
tr.h { background-color: #88ee88; }
tr.a { background-color: #ee8888; }
tr.x { background-color: #eeee88; }
tr.n { background-color: #eeeeee; }
td.c { font-family: monospace; white-space: pre; }
td.l { font-family: monospace; text-align: right; border-right: 1px solid #ffffff; padding: 0 20px 0 10px; }
</style></head><body><table>)";

struct Mark {
  char html;
  char text;
};

/// Calls `visit` for each line of the source, with its number, text, mark, and how often it ran.
void forEachLine(const CoverageStatistics::Chunk& chunk, const auto& visit) {
  const std::string source = Files::current().read(chunk.filepath);
  std::string_view text = source;
  if (text.ends_with('\n')) text.remove_suffix(1);
  int line = 0;
  for (auto part : std::views::split(text, '\n')) {
    std::string_view code(part.begin(), part.end());
    if (code.ends_with('\r')) code.remove_suffix(1);
    ++line;
    const auto hit = chunk.hitLines.find(line);
    const bool isHit = hit != chunk.hitLines.end();
    const Mark mark = chunk.activeLines.contains(line) ? (isHit ? Mark{'h', '*'} : Mark{'a', '-'})
                      : isHit                          ? Mark{'x', '?'}
                                                       : Mark{'n', ' '};
    visit(line, code, mark, isHit ? std::to_string(hit->second) : "");
  }
}

}  // namespace

std::string FormatCoverage::formatHtmlReport(const CoverageStatistics::Chunk& chunk) {
  std::string page(kOpening);
  forEachLine(chunk, [&](int line, std::string_view text, Mark mark, const std::string& count) {
    page += std::string("\n<tr class=\"") + mark.html + "\"><td class=\"l\">" + count +
            "</td><td class=\"l\">" + std::to_string(line) + "</td><td class=\"c\">" +
            LkStringUtils::escapeHtml(text) + "</td></tr>";
  });
  return page + "</table></body></html>";
}

std::string FormatCoverage::formatPlainTextReport(const CoverageStatistics::Chunk& chunk) {
  std::string report;
  forEachLine(chunk, [&](int line, std::string_view text, Mark mark, const std::string&) {
    report += formatText("% 5d %s %s\t\n", line, std::string(1, mark.text), text);
  });
  return report;
}

}  // namespace talvo
