#include "host/Shell.h"

#include "core/HxUnknown.h"
#include "models/Models.h"
#include "reactive/HxTimer_promises.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "util/Json.h"
#include "util/LkFileUtils.h"

namespace talvo {

namespace {

constexpr double kPatience = 60;  // seconds that `wait` waits unless told otherwise

/// Where the word or the JSON value that begins here ends.
size_t endOfWord(std::string_view line, size_t start) {
  int depth = 0;
  bool isQuoted = false;
  for (size_t i = start; i < line.size(); i++) {
    char c = line[i];
    if (isQuoted) {
      if (c == '\\') i++;
      if (c == '"') isQuoted = false;
    } else if (c == '"') {
      isQuoted = true;
    } else if (c == '{' || c == '[') {
      depth++;
    } else if (c == '}' || c == ']') {
      depth--;
    } else if ((c == ' ' || c == '\t') && depth <= 0) {
      return i;
    }
  }
  return line.size();
}

/// JSON as its value, anything else as the text that it is.
Value valueOf(std::string_view word) {
  try {
    return Json::to_value(word);
  } catch (const Error&) {
    if (word[0] == '{' || word[0] == '[' || word[0] == '"') throw;
    return word;
  }
}

Values wordsOf(std::string_view line) {
  Values words;
  for (size_t start = 0; (start = line.find_first_not_of(" \t", start)) != line.npos;) {
    size_t end = endOfWord(line, start);
    words.push(valueOf(line.substr(start, end - start)));
    start = end;
  }
  return words;
}

/// A table matches when the fields that the pattern has do.
bool matches(const Value& value, const Value& pattern) {
  if (!pattern.isTable()) return value == pattern;
  if (!value.isTable()) return false;
  for (auto [key, expected] : pattern.table())
    if (!matches(value.table()[key], expected)) return false;
  return true;
}

std::string text(const Value& word, const char* expected) {
  if (word.isAbsent() || word.isTable()) throw Error(std::string("Expected ") + expected);
  return word.toText();
}

}  // namespace

Shell::Shell(Print print)
    : print_(std::move(print)), models_(make<HxModels>(make<HxWorkerThread>(Models::kWorker))) {
  mustClose();
}

void Shell::onClose() {
  for (auto& [number, model] : std::exchange(open_, {})) model.handle->close();
  models_->close();
}

std::string Shell::help() {
  std::string help =
      R"(Talvo is the logic of a photo library. This program opens its models, prints their values and
sends them events, as the screens of an app do.

  talvo [--data FOLDER] COMMAND...     each argument is one command
  talvo [--data FOLDER] --file FILE    the file's lines are the commands; - is standard input
  talvo [--data FOLDER]                asks for commands

Commands:
  open NAME [ARGUMENT...]          opens a model; it gets the number 1, the next one 2, ...
  open NUMBER SELECTOR [ARGUMENT...]  opens a sub-model
  event NUMBER NAME [ARGUMENT...]  sends the model an event
  wait NUMBER PATTERN [SECONDS]    until the value has the pattern's fields; or: wait NUMBER end
  save NUMBER FIELD FILE           writes a text field of the value into a file
  close NUMBER
  help
  quit
Arguments and patterns are JSON; what isn't counts as text.

Models:
)";
  for (const ModelMaker& model : Models::list())
    help += "  " + model.usage.toText() + "\n      " + std::string(model.usage.purpose) + "\n";
  return help;
}

AnyPromise Shell::executeP(std::string_view line) {
  Outcome outcome = Outcome::data(true);
  try {
    size_t start = line.find_first_not_of(" \t");
    if (start == line.npos || line[start] == '#') return LkPromises::resolvedPromiseP(outcome);
    Values words = wordsOf(line);
    std::string command = words[0].toText();
    Args rest = Args(words).from(1);
    if (command == "wait") return waitP(rest);
    if (command == "open") {
      outcome = openModel(rest);
    } else if (command == "event") {
      outcome = sendEvent(rest);
    } else if (command == "close") {
      outcome = closeModel(rest);
    } else if (command == "save") {
      outcome = saveField(rest);
    } else if (command == "help") {
      print_(help());
    } else if (command == "quit") {
      wantsToQuit_ = true;
    } else {
      outcome = Outcome::error("There is no command " + command +
                               "; expected open, event, wait, save, close, help or quit");
    }
  } catch (const Error& error) {
    outcome = Outcome::error(error.message());
  }
  return LkPromises::resolvedPromiseP(outcome);
}

void Shell::show(int number, std::string_view what, const Value& value) {
  // The number comes first, though a table would put it elsewhere.
  print_("{\"model\":" + std::to_string(number) + ",\"" + std::string(what) +
         "\":" + Json::to_string(value) + "}");
}

Shell::OpenModel& Shell::model(const Value& number) {
  auto found = number.isNumber() ? open_.find(static_cast<int>(number.number())) : open_.end();
  if (found == open_.end())
    throw Error("Expected the number of an open model, got " + number.toText());
  return found->second;
}

Outcome Shell::openModel(Args words) {
  Ref<HxModelHandle> handle =
      words[0].isNumber()
          ? model(words[0]).handle->openModel(text(words[1], "a selector"), Values(words.from(2)))
          : models_->openModel(text(words[0], "the name of a model"), Values(words.from(1)));
  int number = ++lastNumber_;
  OpenModel& model = open_[number];
  model.handle = handle;
  model.value = handle->valueB(HxUnknown::value());
  Event data = model.value->onDataE([this, number](Args values) {
    if (HxUnknown::isUnknown(values[0])) return;
    show(number, "value", values.size() == 1 ? values[0] : Value(Table::list(values)));
  });
  Event errors = data->onErrorE([this, number](Value message) { show(number, "error", message); });
  Event end = errors->onDoneE([this, number] { show(number, "end", true); });
  model.sinks = {data, errors, end};
  return Outcome::data(number);
}

Outcome Shell::sendEvent(Args words) {
  model(words[0]).handle->postEvent(text(words[1], "the name of an event"), Values(words.from(2)));
  return Outcome::data(true);
}

Outcome Shell::closeModel(Args words) {
  model(words[0]).handle->close();
  open_.erase(static_cast<int>(words[0].number()));
  return Outcome::data(true);
}

Outcome Shell::saveField(Args words) {
  const Value& value = model(words[0]).value->valueNow();
  std::string field = text(words[1], "the name of a field");
  if (!value.isTable() || !value.table()[field].isText())
    return Outcome::error("The model's value has no text in the field " + field);
  return LkFileUtils::replaceFile(text(words[2], "the path of a file"),
                                  value.table()[field].text());
}

AnyPromise Shell::waitP(Args words) {
  OpenModel& waited = model(words[0]);
  Value pattern = words[1];
  if (pattern.isAbsent()) throw Error("Expected a pattern or end");
  double seconds = words[2].isNumber() ? words[2].number() : kPatience;

  auto [done, resolver] = LkPromises::promiseP();
  auto settle = [resolver = resolver](const Outcome& outcome) {
    if (resolver->canResolvePromise()) resolver->resolve(outcome);
  };
  if (pattern == Value("end")) {
    waited.sinks.push_back(waited.value->onDoneE([settle] { settle(Outcome::data(true)); }));
  } else {
    LkReactivePromiseBridge::behaviorToPromise(
        waited.value, [pattern](Value now) { return matches(now, pattern); })
        ->whenResolvedDo([settle](const Outcome& outcome) {
          settle(outcome.isCanceled() ? Outcome::error("The value has ended without a match")
                                      : outcome);
        })
        ->runUntilDone();
  }
  HxTimer::afterDelayP(seconds)
      ->whenResolvedDo([settle, seconds] {
        settle(Outcome::error("Nothing matched within " + Value(seconds).toText() + " seconds"));
      })
      ->runUntilDone();
  return done;
}

}  // namespace talvo
