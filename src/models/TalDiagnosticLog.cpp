#include "models/TalDiagnosticLog.h"

#include "core/Universe.h"
#include "media/TemporaryFolder.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "util/Json.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

/// Saves the report's data for programs. Returns the path, or an absent value if nothing was saved.
Value saveForAutomation(const Value& data) {
  if (!data.isTable() || Universe::current().process().distribution()) return {};
  // On a Mac, the file is in the folder that contains the documents, where users find it. Elsewhere
  // it is in one of the app's own folders: other users could read it in the system's.
  const std::string documents = LkPathUtils::getStandardFilePath("spindaraDocuments");
  const Outcome folder = HxPlatformInfo::current().isMac
                             ? Outcome::data(LkPathUtils::parent(documents))
                             : temporaryFolder("Diagnostics");
  if (!folder.isData()) return {};
  Outcome saved = LkFileUtils::saveToUniquelyNamedFile(
      Json::to_string(data), LkPathUtils::child(folder[0].toText(), "automation_json_output.txt"));
  return saved.isData() ? saved[0] : Value();
}

}  // namespace

Ref<HxModel> TalDiagnosticLog::diagnosticModel() {
  const Variable<bool> running(true);
  const Variable<Value> html(false), file(false);
  const Variable<Behavior<double>> report(LkReactive::constantB(Value()));
  auto progress = report->mapSwitchB([](Behavior<double> latest) { return latest->relayB(); });

  auto model = make<HxModel>(LkReactive::tableB(Table{{"diagnosticRunning", running},
                                                      {"progress", progress},
                                                      {"htmlBody", html},
                                                      {"automationFile", file}}));
  model->onEvent("generateDiagnosticLog", "creates a new report, which takes 15 seconds",
                 [running, html, file, report, model = model.get()] {
                   html.set(false);
                   auto [page, latest] = HxDiagnosticLog::generateHtmlReportP("Zorva Talvo 2");
                   report.set(latest);
                   page->mapDataP([running, html, file](Value body, Value automation) {
                         running.set(false);
                         file.set(saveForAutomation(automation));
                         html.set(body);
                       })
                       ->runAttachedTo(model);
                 });
  return model;
}

}  // namespace talvo
