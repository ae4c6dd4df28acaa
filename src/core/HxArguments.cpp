/*
 * Tests values against short textual specs and raises an Error that names the first misfit. check
 * and checkTable call fits, which splits a spec at its bars and asks isOfKind about one kind after
 * another until one accepts the value. Registered checkers live in the State of the current
 * Universe, so each thread has its own.
 */
#include "core/HxArguments.h"

#include <map>

#include "core/Error.h"
#include "core/HxArguments_uuid.h"
#include "core/Universe.h"

namespace talvo::HxArguments {

namespace {

struct State final : ModuleState {
  // Checkers may hold tables that they captured, as the overload for sets does.
  void releaseObjects() override { checkers.clear(); }
  std::map<std::string, std::function<bool(const Value&)>, std::less<>> checkers;
};

State& state() { return Universe::current().state<State>(); }

std::string_view trim(std::string_view text) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with(' ')) text.remove_suffix(1);
  return text;
}

bool isOfKind(const Value& value, std::string_view kind) {
  // The value's own kind is compared first, so a checker registered as "number" can't refuse a
  // number.
  if (kind == value.kindName() || kind == "_") return true;
  if (kind == "!nil") return !value.isAbsent();
  if (kind == "+string") return value.isText() && !value.text().empty();
  if (kind == "callable") return value.isFunction();
  if (kind == "uuid") return HxArguments_uuid::isUuid(value);
  const auto& checkers = state().checkers;
  if (auto found = checkers.find(kind); found != checkers.end()) return found->second(value);
  return value.isObject() && value.object()->className() == kind;
}

// The spec is parsed again at each check, since that is as fast as finding a cached result.
bool fits(const Value& value, std::string_view spec) {
  spec = trim(spec);
  // The question mark covers the whole list of kinds: "?string | table" accepts an absent value
  // too.
  if (spec.starts_with('?')) {
    if (value.isAbsent()) return true;
    spec.remove_prefix(1);
  }
  while (true) {
    // Without a bar, find returns npos and substr takes the rest, which is then the last kind.
    size_t bar = spec.find('|');
    if (isOfKind(value, trim(spec.substr(0, bar)))) return true;
    if (bar == spec.npos) return false;
    spec.remove_prefix(bar + 1);
  }
}

std::string mismatch(const Value& value, std::string_view spec) {
  std::string_view got = value.isObject() ? value.object()->className() : value.kindName();
  return std::string(spec) + " expected, got " + std::string(got);
}

}  // namespace

void check(Args args, std::initializer_list<std::string_view> specs) {
  size_t index = 0;
  for (std::string_view spec : specs) {
    // Counts on before the test, so that the message numbers arguments from 1.
    const Value& value = args[index++];
    if (!fits(value, spec))
      throw Error("bad argument #" + std::to_string(index) + " (" + mismatch(value, spec) + ")");
  }
}

void checkTable(const Value& value,
                std::initializer_list<std::pair<std::string_view, std::string_view>> fields) {
  if (!value.isTable()) throw Error(mismatch(value, "table"));
  for (const auto& [name, spec] : fields) {
    const Value& field = value.table()[name];
    if (!fits(field, spec))
      throw Error("bad field \"" + std::string(name) + "\" (" + mismatch(field, spec) + ")");
  }
}

void registerChecker(std::string_view name, std::function<bool(const Value&)> accepts) {
  if (!state().checkers.try_emplace(std::string(name), std::move(accepts)).second)
    throw Error("There is an argument checker \"" + std::string(name) + "\" already");
}

void registerChecker(std::string_view name, const Table& set) {
  // The captured Table shares its contents with the caller's, which is why later keys count.
  registerChecker(name, [set](const Value& value) { return !set[value].isAbsent(); });
}

void unregisterChecker(std::string_view name) {
  auto& checkers = state().checkers;
  if (auto found = checkers.find(name); found != checkers.end()) checkers.erase(found);
}

}  // namespace talvo::HxArguments
