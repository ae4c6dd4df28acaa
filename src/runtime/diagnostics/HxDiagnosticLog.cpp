#include "runtime/diagnostics/HxDiagnosticLog.h"

#include <algorithm>
#include <set>

#include "core/HxTimer.h"
#include "core/Universe.h"
#include "reactive/HxTimer_promises.h"
#include "reactive/LkReactiveTimer.h"
#include "runtime/diagnostics/HxDiagnosticLogImp.h"
#include "runtime/workers/HxWorkerThread.h"
#include "util/LkPrefs.h"
#include "util/LkStringUtils.h"
#include "util/LkSystemNotifications.h"

namespace talvo::HxDiagnosticLog {

namespace {

constexpr const char* kWorker = "HxDiagnosticLogImp";
constexpr const char* kRequest = "HxDiagnosticLog_sendLogDataNow";
constexpr const char* kThreadStatsRequest = "HxDiagnosticLog_sendThreadStatsNow";
constexpr double kTimeout = 8;  // seconds for values that are still to come
constexpr double kProgressStep = 0.5;

struct State final : ModuleState {
  void releaseObjects() override { worker = nullptr; }
  HxWorkerThread& client() {
    if (!worker) worker = make<HxWorkerThread>(kWorker);
    return *worker;
  }

  Ref<HxWorkerThread> worker;
  std::set<std::string, std::less<>> enhancedRequests;
};

State& state() { return Universe::current().state<State>(); }

/// Copies a value for the report. Anything but tables and simple values is converted to text. A
/// table that occurs a second time is left empty, since it may contain itself.
class PlainCopier {
 public:
  Value copy(const Value& value) {
    if (isSimpleValue(value)) return value;
    if (!value.isTable()) return "< " + value.toText() + " >";
    Table result;
    if (visited_.insert(value.identity()).second)
      for (auto [key, element] : value.table()) result.set(key, copy(element));
    return result;
  }

 private:
  std::set<const Counted*> visited_;
};

void add(const SectionMaker& maker) {
  if (auto section = maker()) addSectionToLog(std::move(*section));
}

Table threadStats() {
  Universe& universe = Universe::current();
  auto kilobytes = [](size_t bytes) { return static_cast<double>(bytes / 1024); };
  double before = kilobytes(universe.bytesInUse());
  universe.runHousekeeping();
  return {{"threadName", universe.name()},
          {"currentSize", before},
          {"sizeAfterGC", kilobytes(universe.bytesInUse())},
          {"peakSize", kilobytes(universe.peakBytesInUse())},
          {"wallClockTime", universe.age()}};
}

}  // namespace

Event logDataRequestE() { return LkSystemNotifications::notificationStreamE(kRequest); }

void sendDiagnosticLogRequest() {
  LkSystemNotifications::broadcast(Universe::current().process(), kRequest);
  requestThreadStats();
}

void requestThreadStats() {
  LkSystemNotifications::broadcast(Universe::current().process(), kThreadStatsRequest);
}

void answerRequests() {
  LkSystemNotifications::notificationStreamE(kThreadStatsRequest)->onDataE([] {
    LkSystemNotifications::broadcast(Universe::current().process(), "receiveThreadStats",
                                     {threadStats()});
  });
}

bool outputsAutomation() {
  return !Universe::current().process().distribution() &&
         LkPrefs::get("HxTroubleshooting_automationOutputEnabled") == true;
}

void addLogProvider(Closeable* provider, SectionMaker section) {
  if (!provider) return;
  // Not every provider is closed before it is destroyed.
  Event requests =
      logDataRequestE()->onDataE([weak = Weak(provider), section = std::move(section)] {
        if (Ref<Closeable> alive = weak.lock()) add(section);
      });
  provider->keepAndClose(Ref<Closeable>(requests.get()));
}

std::string threadInId() {
  return LkStringUtils::join(LkStringUtils::split(Universe::current().name(), " :: "), "+");
}

void addLogSectionFunc(SectionMaker section) {
  logDataRequestE()->onDataE([section = std::move(section)] { add(section); });
}

Promise<Value> processLogSectionP(const LogSection& section) {
  if (!section.body.isText() && !section.body.isTable())
    throw Error("Expected string or table got " + std::string(section.body.kindName()) + " (body)");
  if (section.body.isText()) return Outcome::data(section.body);

  Table body = section.body.table().copy();
  std::vector<std::pair<Value, AnyBehavior>> behaviors;
  std::vector<std::pair<Value, AnyPromise>> promises;
  for (auto [key, value] : section.body.table()) {
    if (auto* behavior = value.as<BehaviorNode>()) {
      behaviors.emplace_back(key, behavior);
    } else if (auto* promise = value.as<LkPromise>()) {
      promises.emplace_back(key, promise);
      promises.back().second->runUntilDone();
    } else if (value.as<Node>()) {
      body.set(key, "(event nodes not permitted in diagnostic log)");
    }
  }
  auto finish = [body, behaviors, promises]() mutable {
    auto orNil = [](const Value& value) { return value.isAbsent() ? Value("(nil)") : value; };
    for (auto& [key, behavior] : behaviors)
      body.set(key,
               behavior->isErrorNow() ? Value(behavior->errorNow()) : orNil(behavior->valueNow()));
    for (auto& [key, promise] : promises)
      body.set(key, promise->isResolved() ? orNil(promise->outcome()[0])
                                          : Value("(promise did not resolve in time)"));
    return PlainCopier().copy(body);
  };
  if (behaviors.empty() && promises.empty()) return Outcome::data(finish());
  return HxTimer::afterDelayP(kTimeout)->mapDataP(
      [finish = std::move(finish)]() mutable { return finish(); });
}

Running<void> addSectionToLog(LogSection section) {
  return processLogSectionP(section)
      ->mapDataP([section](Value body) {
        return state().client().requestP(HxDiagnosticLogImp::addSectionToLog(
            section.name, section.id, section.weight, body, section.outputForAutomation));
      })
      ->runUntilDoneP();
}

Report generateHtmlReportP(std::string_view appName) {
  VariableBehavior progress = LkReactive::variableB(0);
  Promise<std::string, Value> page =
      state().client().requestP(HxDiagnosticLogImp::generateHtmlReportP(appName));
  double start = HxTimer::now();

  state()
      .client()
      .requestP(HxDiagnosticLogImp::reportingInterval())
      ->whenResolvedDo(
          Handlers().on("data",
                        [progress = progress.get(), start](double interval) {
                          auto tick = [progress, start, interval] {
                            double elapsed = HxTimer::now() - start;
                            progress->set(std::min(elapsed, interval) / interval);
                          };
                          tick();
                          Event ticks = LkReactiveTimer::repeatingE(kProgressStep)->onDataE(tick);
                          progress->keepAndClose(Ref<Closeable>(ticks.get()));
                        }))
      ->suppressCloseLogging()
      ->attachTo(progress.get());
  page->whenResolvedDo([progress = progress.get()] {
        progress->set(1);
        progress->close();
      })
      ->suppressCloseLogging()
      ->attachTo(progress.get());
  return {page, Behavior<double>(progress)};
}

Promise<bool> registerDiagnosticUtilityP(std::string_view moduleName) {
  return state()
      .client()
      .requestP(HxDiagnosticLogImp::registerDiagnosticUtility(moduleName))
      ->mapDataP([](Table messages) {
        auto& known = state().enhancedRequests;
        known.clear();
        for (const Value& message : messages.items()) known.emplace(message.text());
        return true;
      })
      ->runUntilDoneP();
}

AnyPromise makeEnhancedRequestP(std::string_view message, Values values) {
  if (!state().enhancedRequests.contains(message))
    return LkPromises::resolvedPromiseP(Outcome::data(false));
  return state().client().requestP(message, std::move(values));
}

Value shallowCopyOfSimpleValues(const Value& value) {
  if (isSimpleValue(value)) return value;
  if (!value.isTable()) return {};
  Table result;
  for (auto [key, element] : value.table())
    if (isSimpleValue(element)) result.set(key, element);
  return result;
}

Table sparkline(std::string_view title, const Table& numbers) {
  return {{"title", title}, {"< sparkline >", numbers}};
}

Table boxAndWhisker(std::string_view title, const Table& numbers) {
  return {{"title", title}, {"< box-and-whisker >", numbers}};
}

Table buildPreformattedHtmlEntry(std::string_view html, const Value& rawData) {
  return {{"< preformatted html >", html},
          {"< raw data >", rawData.isAbsent() ? Value("no data form available") : rawData}};
}

}  // namespace talvo::HxDiagnosticLog
