#include "runtime/diagnostics/HxLeakCheck.h"

#include <unordered_map>

#include "core/Format.h"
#include "core/HxTimer.h"
#include "core/Universe.h"
#include "platform/Files.h"
#include "runtime/diagnostics/HxFindSymbolInUniverse.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"
#include "util/LkStringUtils.h"
#include "util/LkSystemNotifications.h"

namespace talvo::HxLeakCheck {

namespace {

constexpr double kInterval = 15;  // seconds
constexpr int kMostDumps = 10000;
constexpr size_t kLongestName = 160;
constexpr const char* kDumpNow = "HxLeakCheck_dumpUniverse";

struct State final : ModuleState {
  bool isWalking = false;
  HxTimer::Alarm nextDump;
  std::vector<std::function<void()>> collectors;

  struct Named {
    Weak<const Object> object;
    size_t number;
  };
  std::unordered_map<const void*, Named> named;
  size_t lastNumber = 0;
};

State& state() { return Universe::current().state<State>(); }

void print(std::string_view line) { Universe::current().process().print(line); }

std::string nameOf(std::string_view kind, const Object& object) {
  State& names = state();
  Weak<const Object> weak(&object);
  auto [found, isNew] = names.named.try_emplace(weak.identity(), State::Named{weak, 0});
  if (isNew) found->second.number = ++names.lastNumber;
  std::string name = formatText("%s_%d_", kind, found->second.number);
  // Uses the class name, not `toText`, which for a blob gives all of its bytes.
  for (char c : object.className())
    if (LkStringUtils::isWordCharacter(c)) name += c;
  return name;
}

std::string nameOf(const Value& value) {
  switch (value.kind()) {
    case Value::Kind::text:
      return std::string(value.text().substr(0, kLongestName));
    case Value::Kind::table:
      // Tables can't be held weakly, but their address never changes.
      return formatText("table_%d_table", reinterpret_cast<uintptr_t>(value.identity()));
    case Value::Kind::function:
      return nameOf(value.kindName(), *value.function().body());
    case Value::Kind::object:
      return nameOf(value.kindName(), *value.object());
    default:
      return value.toText();
  }
}

class Dump {
 public:
  explicit Dump(std::string prefix) : prefix_(std::move(prefix)) {}

  void add(const std::string& path, std::string_view label, std::string_view kind,
           std::string_view name) {
    if (path != lastPath_) addField(prefix_ + path);
    lastPath_ = path;
    for (std::string_view field : {label, kind, name}) {
      text_ += '\t';
      addField(field);
    }
    text_ += '\n';
  }
  void add(const std::string& path, std::string_view label, const Value& value) {
    add(path, label, value.kindName(), nameOf(value));
  }
  const std::string& text() const { return text_; }

 private:
  void addField(std::string_view field) {
    bool isBlank = false;
    for (char c : field) {
      const bool wasBlank =
          std::exchange(isBlank, std::string_view("\r\n\t ").find(c) != field.npos);
      if (!isBlank) {
        text_ += c;
      } else if (!wasBlank) {
        text_ += ' ';
      }
    }
  }

  const std::string prefix_;
  std::string lastPath_;
  std::string text_;
};

void addLiveObjects(Dump& dump) {
  Universe& universe = Universe::current();
  for (const auto& [name, count] : universe.liveObjects())
    dump.add("registry/", "KV_value_" + name, count);
  std::map<std::string_view, std::vector<const Object*>> objects;
  for (const Object* object = universe.firstAlive(); object; object = object->nextAlive())
    objects[object->className()].push_back(object);
  for (const auto& [name, all] : objects) {
    const std::string path = "registry/KV_value_" + std::string(name) + "/";
    // The oldest first, so that it has the same label in the next dump.
    for (size_t i = all.size(); i-- > 0;) {
      const Object& object = *all[i];
      const char* kind = dynamic_cast<const FunctionBody*>(&object) ? "function" : "userdata";
      dump.add(path, "KV_value_" + std::to_string(all.size() - i), kind, nameOf(kind, object));
    }
  }
}

/// Frees cached and unused data, until this makes no more difference or the limit of rounds is
/// reached.
void collect(double limit) {
  Universe& universe = Universe::current();
  size_t before = 0;
  for (int i = 0; i < limit && universe.bytesInUse() != before; i++) {
    before = universe.bytesInUse();
    for (auto& free : state().collectors) free();
    universe.endGeneration();
    universe.runHousekeeping();
  }
}

std::string newDumpPath() {
  const std::string folder =
      LkPathUtils::child(LkPathUtils::getStandardFilePath("caches"), "leaks.noindex");
  LkFileUtils::mkdir(folder).valuesOrThrow();
  for (int number = 1; number <= kMostDumps; number++) {
    std::string path = LkPathUtils::child(folder, formatText("dump-%04d.txt", number));
    if (LkFileUtils::exists(path)) continue;
    print(path);
    return path;
  }
  throw Error("There are too many leak dumps in " + folder);
}

void dumpEveryone() {
  State& check = state();
  Table options{{"gc_limit", 3}};
  try {
    print("Dumping main Universe");
    options.set("filePath", dumpThisUniverseWithOptions(options));
    print("DONE Dumping main Universe");
  } catch (...) {
    check.isWalking = false;
    throw;
  }
  dumpAllUniverses(options);
  check.nextDump = HxTimer::alarmAfter(kInterval, [] { dumpEveryone(); });
}

}  // namespace

void begin() {
  State& check = state();
  if (check.isWalking) {
    print("Stopping leak check");
    check.isWalking = false;
    check.nextDump.cancel();
    return;
  }
  print("Starting leak check");
  check.isWalking = true;
  dumpEveryone();
}

bool isWalking() { return state().isWalking; }

std::string dumpThisUniverseWithOptions(const Table& options) {
  Universe& universe = Universe::current();
  if (universe.process().distribution()) throw Error("Distribution builds write no dumps");
  std::erase_if(state().named, [](const auto& entry) { return !entry.second.object; });
  if (const Value& limit = options["gc_limit"]; limit.isNumber()) collect(limit.number());

  const Value& given = options["filePath"];
  const std::string path = given.isText() ? std::string(given.text()) : newDumpPath();
  const Value& prefix = options["prefix"];
  Dump dump(prefix.textOrEmpty());
  dump.add("LUABYTES", "lmsize", static_cast<double>(universe.bytesInUse()) / 1024);
  if (options["isInitiatingUniverse"].isTrue())
    dump.add("LUABYTES", "elapsedSeconds", HxTimer::now());
  if (!options["omit_universe"].isTrue()) {
    HxFindSymbolInUniverse::iterateUniverse(
        [&](const std::string& place, const std::string& label, const Value& value) {
          dump.add(place, label, value);
          return false;
        });
    addLiveObjects(dump);
  }
  // Written in one piece, since other threads append to the same file.
  Files::current().openToAppend(path)->write(dump.text());
  return path;
}

void addCollector(std::function<void()> collector) {
  state().collectors.push_back(std::move(collector));
}

void dumpAllUniverses(const Table& options) {
  Universe& universe = Universe::current();
  LkSystemNotifications::broadcast(universe.process(), kDumpNow, Values{universe.name(), options});
}

void answerRequests() {
  HxRequestDispatcher::onMessageNoCancel(debug_dumpUniverse, [](std::optional<Table> options) {
    dumpThisUniverseWithOptions(options.value_or(Table()));
  });
  HxFindSymbolInUniverse::addRoot("messageHandlers", [] {
    Table names;
    for (const std::string& name : HxRequestDispatcher::getInstalledMessages()) names.append(name);
    return Value(names);
  });
  LkSystemNotifications::notificationStreamE(kDumpNow)->onDataE(
      [](std::string_view from, const Table& options) {
        const std::string& name = Universe::current().name();
        if (name == from) return;  // it has dumped itself
        Table own = options.copy();
        own.set("prefix", name + "/");
        dumpThisUniverseWithOptions(own);
      });
}

}  // namespace talvo::HxLeakCheck
