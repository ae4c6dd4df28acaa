#include "runtime/diagnostics/HxDiagnosticLogPage.h"

#include <algorithm>

#include "core/Format.h"
#include "util/LkDate.h"
#include "util/LkStringUtils.h"

namespace talvo::HxDiagnosticLogPage {

using LkStringUtils::escapeHtml;
using LkStringUtils::escapeHtmlAttribute;

namespace {

constexpr std::string_view kStyle = R"(<style>
.sparkline { display: inline-block; }
.box-and-whisker > * { vertical-align: middle; }
.box-and-whisker span { display: inline-block; width: 200px; }
.box-and-whisker span:first-child { text-align: right; }
.box-and-whisker canvas { margin: 20px 10px; padding: 2px; }
</style>
)";

constexpr std::string_view kSparklineScript = R"(<script>
for (const chart of document.querySelectorAll('.sparkline')) {
  const values = chart.textContent.split(',').map((text) => parseInt(text, 10));
  const canvas = document.createElement('canvas');
  canvas.height = 23;
  canvas.width = Math.max(50, values.length);
  canvas.style.background = 'white';
  chart.replaceChildren(canvas);
  const gap = canvas.width / values.length;
  const cap = Math.max(...values);
  const pen = canvas.getContext('2d');
  pen.strokeStyle = '#0000aa';
  pen.beginPath();
  values.forEach((value, i) => pen.lineTo(Math.floor((i + 1) * gap),
                                          23 - Math.floor((cap ? value / cap : 0) * 21)));
  pen.stroke();
}
</script>
)";

constexpr std::string_view kBoxAndWhiskerScript = R"(<script>
const charts = [];
const largest = new Map();  // charts in one list share their scale
for (const chart of document.querySelectorAll('.box-and-whisker')) {
  const values = chart.textContent.split(',').map(parseFloat).sort((a, b) => a - b);
  if (values.length < 2) continue;
  const list = chart.parentElement.parentElement;
  charts.push({chart, list, values});
  largest.set(list, Math.max(largest.get(list) || 0, values[values.length - 1]));
}
for (const {chart, list, values} of charts) {
  const [max, upper, median, lower, min] = [1, 0.75, 0.5, 0.25, 0].map((ratio) =>
    Math.floor(198 * values[Math.floor((values.length - 1) * ratio)] / (largest.get(list) || 1)) + 1);
  const canvas = document.createElement('canvas');
  canvas.width = 200;
  canvas.height = 30;
  canvas.style.background = '#eeeeee';
  const pen = canvas.getContext('2d');
  const line = (x1, y1, x2, y2) => { pen.moveTo(x1, y1); pen.lineTo(x2, y2); };
  pen.strokeStyle = 'black';
  pen.beginPath();
  line(max, 5, max, 25);
  line(min, 5, min, 25);
  line(min, 15, lower, 15);
  line(max, 15, upper, 15);
  line(median, 8, median, 22);
  pen.rect(lower, 8, upper - lower, 14);
  pen.stroke();
  const label = (value) => {
    const span = document.createElement('span');
    span.textContent = value.toPrecision(3);
    return span;
  };
  chart.replaceChildren(label(values[0]), canvas, label(values[values.length - 1]));
}
</script>
)";

std::string anchor(const LogSection& section) {
  return escapeHtmlAttribute(std::to_string(static_cast<int64_t>(section.weight)) + "-" +
                             section.id);
}

std::string chart(const Table& entry, const Value& numbers, std::string_view kind) {
  std::string values;
  for (const Value& number : numbers.table().items())
    values += (values.empty() ? "" : ",") + escapeHtml(number);
  std::string title = entry["title"].isAbsent() ? "" : escapeHtml(entry["title"]);
  return title + " <div class='" + std::string(kind) + "'>" + values + "</div>";
}

std::string header(std::string_view appName) {
  std::string title = escapeHtml(appName) + " Diagnostic Log";
  return "<html>\n<head>\n<title>" + title +
         "</title>\n"
         "<meta http-equiv=\"Content-Type\" content=\"text/html; charset=UTF-8\">\n" +
         std::string(kStyle) + "</head>\n<body>\n<h1>" + title +
         "</h1>\n<p>Generated: " + LkDate::timeInIso8601FormatNearestSecond({}, true) +
         LkDate::timeZoneInIso8601Format() + "</p>\n<p>App has been running for " +
         uptimeText(LkDate::timeIntervalSinceAppLaunch()) +
         ".</p>\n<p>This information will be used by Zorva engineers to help diagnose the "
         "problem you are reporting.</p>\n<p>&nbsp;</p>\n";
}

}  // namespace

std::string uptimeText(double uptime) {
  int64_t total = static_cast<int64_t>(uptime);
  int64_t hours = total / 3600;
  int64_t minutes = total / 60 % 60;
  int64_t seconds = total % 60;
  if (hours > 0)
    return formatText("%d seconds (%d hours, %d minutes, %d seconds)", total, hours, minutes,
                      seconds);
  if (minutes > 0)
    return formatText("%.2d seconds (%d minutes, %.2d seconds)", total, minutes, seconds);
  return formatText("%.2d seconds", total);
}

std::string renderBody(const Table& body, int depth) {
  // Only sections and their entries can contain HTML. Tables inside an entry may be documents, into
  // which another user of the library could have put it.
  if (const Value& html = body["< preformatted html >"]; html.isText() && depth <= 1)
    return std::string(html.text());
  if (const Value& numbers = body["< sparkline >"]; numbers.isTable())
    return chart(body, numbers, "sparkline");
  if (const Value& numbers = body["< box-and-whisker >"]; numbers.isTable())
    return chart(body, numbers, "box-and-whisker");
  if (body.empty()) return "<i>(empty table)</i>";

  std::string items;
  bool leavesOut = false;
  for (auto [key, value] : body) {
    if (key.isBoolean()) {
      leavesOut = true;
      continue;
    }
    if (!items.empty()) items += "\n";
    items += "<li>" + escapeHtml(key) + ": " +
             (value.isTable() ? renderBody(value.table(), depth + 1) : escapeHtml(value)) + "</li>";
  }
  if (leavesOut)
    items += (items.empty() ? "" : "\n") + std::string("<li><i>(ignored non-scalar keys)</i></li>");
  return "<ul>" + items + "</ul>\n";
}

Value automationData(const Value& body) {
  if (!body.isTable()) return body;
  Table table = body.table();
  if (const Value& raw = table["< raw data >"]; !raw.isAbsent()) return raw;
  if (const Value& numbers = table["< sparkline >"]; !numbers.isAbsent())
    return Table{{"title", table["title"]}, {"data", numbers}};
  Table result;
  for (auto [key, value] : table) result.set(key, automationData(value));
  return result;
}

std::string page(std::string_view appName, const Sections& sections) {
  std::vector<const LogSection*> ordered;
  for (auto& [id, section] : sections) ordered.push_back(&section);
  std::ranges::stable_sort(ordered, {}, &LogSection::weight);

  std::string contents;
  std::string bodies;
  for (const LogSection* section : ordered) {
    std::string name = escapeHtml(section->name);
    contents += "<li><a href=\"#" + anchor(*section) + "\">" + name + "</a></li>\n";
    if (!bodies.empty()) bodies += "\n";
    bodies += "<hr /><a name=\"" + anchor(*section) + "\" />\n<h2>" + name + "</h2>\n" +
              std::string(section->body.text()) + "\n<p>&nbsp;</p>\n";
  }
  return header(appName) + "<h2>Table of Contents</h2>\n<ol>\n" + contents +
         "</ol>\n<p>&nbsp;</p>\n" + bodies + std::string(kSparklineScript) +
         std::string(kBoxAndWhiskerScript) + "</html>\n";
}

}  // namespace talvo::HxDiagnosticLogPage
