#pragma once

// The diagnostic log: a report, made on demand, that gathers the state of the whole app into one
// HTML page, for a user who reports a problem. Anything on any thread can contribute a section:
//
//   HxDiagnosticLog::addLogProvider(this, [this] {
//     return LogSection{"Uploads", "LkUploader", 400, Table{{"waiting", count_}}};
//   });
//
// A section's body is a text, which is HTML and goes into the page as it is (escape what comes from
// elsewhere), or a table of values, shown as nested lists. Behaviours and promises directly in that
// table are given 8 seconds to bring their values.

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
  double weight = 0;  ///< lower ones come first
  Value body;         ///< a text or a table
  bool outputForAutomation = false;
};

namespace HxDiagnosticLog {

using SectionMaker = std::function<std::optional<LogSection>()>;
/// Asks for a section whenever a report is made, until the provider closes.
void addLogProvider(Closeable* provider, SectionMaker section);
/// The same for as long as the thread lives.
void addLogSectionFunc(SectionMaker section);
/// The calling thread's name as a section's id can hold it.
std::string threadInId();
/// Sends at every request for sections.
Event logDataRequestE();
/// Sends such a request to all threads.
void sendDiagnosticLogRequest();

/// Asks all threads for their statistics. Each thread's reach those who listen to the notification
/// "receiveThreadStats": `threadName`, and in KiB `currentSize`, `peakSize` and `sizeAfterGC`.
void requestThreadStats();
/// Whether a developer wants reports to carry data for programs too.
bool outputsAutomation();

/// Adds a section to the report that is being made.
Running<void> addSectionToLog(LogSection section);
/// The section's body as plain values, once those that were still to come have had their time.
Promise<Value> processLogSectionP(const LogSection& section);

struct Report {
  Promise<std::string, Value> page;  ///< in HTML, with the automation data or nothing
  Behavior<double> progress;         ///< from 0 to 1
};
Report generateHtmlReportP(std::string_view appName);

/// Loads a module on the log's worker, which may add requests of its own.
Promise<bool> registerDiagnosticUtilityP(std::string_view moduleName);
/// Sends such a request; ("data", false) when no utility has added it.
AnyPromise makeEnhancedRequestP(std::string_view message, Values values = {});

/// A text, a number or a boolean.
inline bool isSimpleValue(const Value& value) noexcept {
  return value.isText() || value.isNumber() || value.isBoolean();
}
/// A table's entries whose key and value are simple; a simple value itself; else nothing.
Value shallowCopyOfSimpleValues(const Value& value);

// Entries of a body that are shown in their own way.

Table sparkline(std::string_view title, const Table& numbers);
Table boxAndWhisker(std::string_view title, const Table& numbers);
Table buildPreformattedHtmlEntry(std::string_view html, const Value& rawData = {});
/// The latest of numbers that come again and again, as such entries.
inline HxDiagnosticLogRingBuffer makeRingBuffer(HxDiagnosticLogRingBuffer::Options options) {
  return HxDiagnosticLogRingBuffer(std::move(options));
}

/// Lets this thread answer requests for its statistics; every worker does.
void takePart();

}  // namespace HxDiagnosticLog

}  // namespace talvo
