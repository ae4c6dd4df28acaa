#include "runtime/diagnostics/HxDiagnosticLogImp.h"

#include <algorithm>

#include "core/Format.h"
#include "core/ModuleRegistry.h"
#include "core/Universe.h"
#include "platform/HxPlatformInfo.h"
#include "reactive/HxTimer_promises.h"
#include "runtime/diagnostics/HxDiagnosticLogPage.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/LkStringUtils.h"
#include "util/LkSystemNotifications.h"

namespace talvo {

namespace {

constexpr double kReportingInterval = 15;

struct ThreadStats {
  std::string name;
  double size;
  std::string item;
};

/// What has been collected for the current report.
struct Collection final : ModuleState {
  static Collection& current() { return Universe::current().state<Collection>(); }
  void releaseObjects() override { sections.clear(), automation.clear(); }

  HxDiagnosticLogPage::Sections sections;
  std::map<std::string, Value> automation;
  std::vector<ThreadStats> threads;
};

void addSection(std::string name, std::string id, double weight, Value body,
                bool outputForAutomation) {
  Collection& collection = Collection::current();
  if (body.isTable()) {
    if (outputForAutomation && HxDiagnosticLog::outputsAutomation())
      collection.automation[id] = HxDiagnosticLogPage::automationData(body);
    body = HxDiagnosticLogPage::renderBody(body.table());
  }
  LogSection section{std::move(name), id, weight, std::move(body), outputForAutomation};
  collection.sections.insert_or_assign(std::move(id), std::move(section));
}

void addThread(Table stats) {
  auto escaped = [&](const char* field) { return LkStringUtils::escapeHtml(stats[field]); };
  std::string item = "<li><b>" + escaped("threadName") +
                     "</b>: GC size = " + escaped("currentSize") +
                     "K (after GC = " + escaped("sizeAfterGC") + "K)";
  if (!stats["peakSize"].isAbsent()) item += ", peak size = " + escaped("peakSize") + "K";
  if (stats["wallClockTime"].isNumber())
    item += formatText(", wall clock time = %.2f seconds", stats["wallClockTime"]);
  const std::string name = stats["threadName"].toText();
  auto& threads = Collection::current().threads;
  // During an import, threads send their statistics several times.
  std::erase_if(threads, [&](const ThreadStats& known) { return known.name == name; });
  threads.push_back({name, stats["currentSize"].number(), item + "</li>\n"});
}

void addThreads() {
  auto& threads = Collection::current().threads;
  if (threads.empty()) return;
  std::ranges::sort(threads, [](const ThreadStats& a, const ThreadStats& b) {
    return a.size != b.size ? a.size > b.size : a.name > b.name;
  });
  std::string items;
  for (const ThreadStats& thread : threads) items += thread.item;
  addSection("Messaging Processors", "HxLuaMessagingProcessor", 1500, "<ul>\n" + items + "</ul>\n",
             false);
}

Promise<std::string, Value> generateHtmlReport(std::optional<std::string> appName) {
  HxDiagnosticLog::sendDiagnosticLogRequest();
  Collection& collection = Collection::current();
  collection.threads.clear();
  collection.sections.clear();
  collection.automation.clear();
  return HxTimer::afterDelayP(kReportingInterval)
      ->mapDataP([appName]() -> Resolved<std::string, Value> {
        addThreads();
        Value automation;
        if (HxDiagnosticLog::outputsAutomation()) {
          Table data;
          for (auto& [id, table] : Collection::current().automation) data.set(id, table);
          automation = data;
        }
        std::string page = HxDiagnosticLogPage::page(
            appName.value_or("(unnamed Tanbury Foundation app)"), Collection::current().sections);
        return {page, automation};
      });
}

LogSection describePlatform() {
  Table body;
  for (auto [key, value] : HxPlatformInfo::current().toTable())
    if (key.text().find("Win") == std::string_view::npos && key.text() != "folderSeparator" &&
        HxDiagnosticLog::isSimpleValue(value))
      body.set(key, value);
  return {"Platform Description", "HxPlatformInfo", -1000, body};
}

}  // namespace

void HxDiagnosticLogImp::addTo(ModuleRegistry& registry) {
  registry.add("HxDiagnosticLogImp", [](Module&) {
    using namespace HxRequestDispatcher;
    onMessage(registerDiagnosticUtility, [](std::string_view moduleName) {
      ModuleRegistry::load(moduleName);
      Table messages;
      for (const std::string& message : getInstalledMessages()) messages.append(message);
      return messages;
    });
    onMessage(reportingInterval, [] { return kReportingInterval; });
    onMessage(generateHtmlReportP, generateHtmlReport);
    onMessageNoCancel(addSectionToLog, addSection);
    LkSystemNotifications::notificationStreamE("receiveThreadStats")->onDataE(addThread);
    HxDiagnosticLog::addLogSectionFunc(describePlatform);
  });
}

}  // namespace talvo
