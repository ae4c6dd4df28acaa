#pragma once

// The diagnostic log: an HTML page with the state of the whole app, for a user who reports a
// problem. It is created on demand. Objects on all threads can contribute a section:
//
//   HxDiagnosticLog::addLogProvider(this, [this] {
//     return LogSection{"Uploads", "LkUploader", 400, Table{{"waiting", count_}}};
//   });
//
// A section's body is either HTML text or a table of values. The HTML is inserted unchanged, so
// text from elsewhere has to be escaped. A table is shown as nested lists. It can directly contain
// behaviours and promises, which have 8 seconds to provide their values.

#include <functional>
#include <optional>

#include "core/Table.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"
#include "runtime/diagnostics/HxDiagnosticLogRingBuffer.h"

namespace talvo {

struct LogSection {
  std::string name;   ///< the heading
  std::string id;     ///< unique within a report; a later section replaces an earlier one
  double weight = 0;  ///< sections are sorted by weight, the lowest first
  Value body;         ///< a text or a table
  bool outputForAutomation = false;  ///< whether the automation data includes the section
};

namespace HxDiagnosticLog {

using SectionMaker = std::function<std::optional<LogSection>()>;
/// Adds a section to all later reports: calls `section` whenever a report is created, until
/// `provider` closes.
void addLogProvider(Closeable* provider, SectionMaker section);
/// Adds a section to all later reports: calls `section` whenever a report is created, until this
/// thread ends.
void addLogSectionFunc(SectionMaker section);
/// Returns the calling thread's name in a form that can be part of a section's id.
std::string threadInId();
/// This event is sent whenever a report needs this thread's sections.
Event logDataRequestE();
/// Asks all threads for their sections and their memory statistics.
void sendDiagnosticLogRequest();

/// Asks all threads for their memory statistics. Each thread answers with the notification
/// "receiveThreadStats" and a table, which has `threadName`, and `currentSize`, `peakSize` and
/// `sizeAfterGC` in KiB.
void requestThreadStats();
/// Returns whether reports also have automation data: the tables of sections in a form for
/// programs. Developers switch this on.
bool outputsAutomation();

/// Adds a section to the report that is being created. If none is, the section is lost.
Running<void> addSectionToLog(LogSection section);
/// Resolves with the section's body as plain values. If it contains behaviours or promises, this
/// takes 8 seconds.
Promise<Value> processLogSectionP(const LogSection& section);

struct Report {
  Promise<std::string, Value> page;  ///< its HTML, and the automation data or an absent value
  Behavior<double> progress;         ///< from 0 to 1
};
/// Creates a report, which takes 15 seconds.
Report generateHtmlReportP(std::string_view appName);

/// Loads a module on the log's worker. The module can add handlers for further requests, which
/// `makeEnhancedRequestP` sends. Resolves with true.
Promise<bool> registerDiagnosticUtilityP(std::string_view moduleName);
/// Sends a request to a module that this thread has loaded with `registerDiagnosticUtilityP`.
/// Resolves with false if no such module handles this message.
AnyPromise makeEnhancedRequestP(std::string_view message, Values values = {});

/// Returns whether the value is a text, a number or a boolean.
inline bool isSimpleValue(const Value& value) noexcept {
  return value.isText() || value.isNumber() || value.isBoolean();
}
/// Returns a copy of a table without the entries whose value isn't simple. A simple value is
/// returned unchanged. For all others the result is absent.
Value shallowCopyOfSimpleValues(const Value& value);

// These create entries for a section's table that are shown as charts or as HTML.

Table sparkline(std::string_view title, const Table& numbers);
Table boxAndWhisker(std::string_view title, const Table& numbers);
Table buildPreformattedHtmlEntry(std::string_view html, const Value& rawData = {});
/// Returns a buffer that keeps the latest rows of measured numbers, and creates charts of them.
inline HxDiagnosticLogRingBuffer makeRingBuffer(HxDiagnosticLogRingBuffer::Options options) {
  return HxDiagnosticLogRingBuffer(std::move(options));
}

/// Makes this thread answer requests for its statistics. Called once on every thread.
void answerRequests();

}  // namespace HxDiagnosticLog

}  // namespace talvo
