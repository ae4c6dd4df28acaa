#include "tools/prompt/CompleteName.h"

#include "core/LkTableUtils.h"
#include "tools/prompt/PromptModel.h"
#include "tools/script/ScriptEngine.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

constexpr std::string_view kInPaths =  // after the dot: the characters of names
    ".abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_";
constexpr std::string_view kInNames = kInPaths.substr(1);

/// Returns where the name or path at the end of the text begins.
size_t startOfLast(std::string_view text, std::string_view letters) {
  return text.find_last_not_of(letters) + 1;
}

/// Returns the value of the path at the end of the text, such as "report.value". Absent if there is
/// no such value.
Value ownerIn(std::string_view text) {
  std::vector<std::string> names =
      LkStringUtils::split(text.substr(startOfLast(text, kInPaths)), ".");
  Value value;
  try {
    value = ScriptEngine::current().global(names[0]);
  } catch (const Error&) {  // a table that contains itself, such as _G, can't be converted
    return {};
  }
  for (size_t i = 1; i < names.size(); i++) {
    auto* model = value.as<PromptModel>();
    value = model && names[i] == "value" ? model->valueB()->valueNow()
                                         : LkTableUtils::derefOpt(value, names[i]);
  }
  return value;
}

std::vector<std::string> keysOf(const Table& table) {
  std::vector<std::string> keys;
  for (auto [key, _] : table)
    if (key.isText()) keys.emplace_back(key.text());
  return keys;
}

/// Returns the names that can follow in the quotes of `open "`.
std::vector<std::string> namesToOpen(std::string_view before,
                                     const std::vector<ModelMaker>& makers) {
  constexpr std::string_view kOpen = "open";
  before = before.substr(0, before.find_last_not_of("\"'( ") + 1);
  if (!before.ends_with(kOpen)) return {};
  before.remove_suffix(kOpen.size());
  if (before.ends_with(':')) {
    Value owner = ownerIn(before.substr(0, before.size() - 1));
    auto* model = owner.as<PromptModel>();
    return model ? keysOf(model->models) : std::vector<std::string>();
  }
  std::vector<std::string> names;
  for (const ModelMaker& maker : makers) names.emplace_back(maker.usage.name());
  return names;
}

/// Returns the names that can follow a dot or, if `isCall`, a colon.
std::vector<std::string> membersOf(const Value& owner, bool isCall) {
  if (owner.isTable()) return keysOf(owner.table());
  auto* model = owner.as<PromptModel>();
  if (!model) return {};
  if (!isCall) return {"value"};
  std::vector<std::string> names = keysOf(model->events);
  names.insert(names.end(), {"open", "close"});
  return names;
}

}  // namespace

LineEditor::Completion completeName(std::string_view beforeCursor,
                                    const std::vector<ModelMaker>& makers) {
  LineEditor::Completion result{startOfLast(beforeCursor, kInPaths), {}};
  std::string_view before = beforeCursor.substr(0, result.start);
  if (before.ends_with('"') || before.ends_with('\'')) {
    result.names = namesToOpen(before, makers);
  } else {
    result.start = startOfLast(beforeCursor, kInNames);
    before = beforeCursor.substr(0, result.start);
    if (before.ends_with('.') || before.ends_with(':')) {
      result.names = membersOf(ownerIn(before.substr(0, before.size() - 1)), before.ends_with(':'));
    } else {
      result.names = ScriptEngine::current().globalNames();
    }
  }
  std::erase_if(result.names, [typed = beforeCursor.substr(result.start)](const auto& name) {
    return !name.starts_with(typed);
  });
  return result;
}

}  // namespace talvo
