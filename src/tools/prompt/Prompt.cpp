/*
 * Sets up the global functions that scripts use at the prompt, runs typed lines and prints what
 * they return. A typed line goes through evaluateP to the script engine; the commands it calls
 * open models, wait for conditions, or print and save values. Open models report their changes to
 * one listener, which gathers them into a single look around at the next idle step. There the
 * changes of shown models are printed first, and then the pending waits check their conditions.
 * Models and waits are held by weak references, so this list of them doesn't keep them open. A
 * script engine must be current whenever these functions run.
 */
#include "tools/prompt/Prompt.h"

#include "core/Contains.h"
#include "core/HxIdle.h"
#include "core/HxTimer.h"
#include "core/HxUnknown.h"
#include "core/LkTableUtils.h"
#include "core/NestingLimit.h"
#include "core/PlainValues.h"
#include "images/Jpeg.h"
#include "tools/prompt/CompleteName.h"
#include "tools/prompt/ScreenText.h"
#include "tools/script/DidYouMean.h"
#include "util/Json.h"
#include "util/LkFileUtils.h"

namespace talvo {

namespace {

constexpr double kDefaultTimeout = 30;  // seconds that `wait` waits unless told otherwise
// The width of the left column of help texts, including two spaces before the usage and at least
// one after it.
constexpr size_t kUsageColumns = 39;

constexpr const char* kIntroduction =
    R"(
Here you do what the screens of a photo app do: open models, read their values,
send them events. This is Lua 5.1; Tab completes names, Ctrl-C stops what runs,
Ctrl-D ends the program. To begin with:

  signUp()                            -- once; you stay signed in
  import "examples/pictures"          -- or a folder of yours
  account = open "TalZuAccountService.appStateModel"
  library = open("TalLibraryService.makeCatalogModel",
                 account.value.defaultCatalogId)
  photos = library:open "allPhotos"
  photo = library:open("loupe", waitFor(photos, "photos")[1].id)
  photo:setCaption "My latest"
  help(photo)                         -- lists all that the photo can do
)";

/// Returns whether two values look the same when they are printed. Pictures are compared by their
/// pixels, since each new record of a model has new objects for them.
bool looksTheSame(const Value& a, const Value& b) {
  // The widths must agree as well as the bytes, since a 2 × 1 and a 1 × 2 picture can have the
  // same bytes. If one of the values is no picture, the general comparison decides.
  auto *one = a.as<LkImage>(), *other = b.as<LkImage>();
  if (!one || !other) return LkTableUtils::deepEquals(a, b, kDeepestNesting);
  return one->width == other->width && one->pixels().view() == other->pixels().view();
}

/// Returns a function that returns a field of a model's value, or nothing as long as it is absent
/// or an empty table.
Function fieldOf(const Ref<PromptModel>& model, const std::string& field) {
  // The function holds a strong reference, so the model stays open as long as something waits for
  // its field. If the model has an error, value() raises it here, and Waiting::look makes it the
  // failure of the wait.
  return Function([model, field] {
    const Value now = model->value();
    const Value found = now.tableOrEmpty()[field];
    return found.isTable() && found.table().empty() ? Value() : found;
  });
}

/// Returns the global variable's name for the model, or else the model's own name.
std::string nameOf(const PromptModel& model) {
  // The name is looked up anew each time, because a script can assign the model to another
  // variable between two outputs.
  std::string name = ScriptEngine::current().nameOf(Value(&model));
  return name.empty() ? model.name : name;
}

// Pictures are written as JPEG whatever the path's ending says; data and texts are written byte
// for byte. The path is returned so that the prompt prints where the file is. A failure to write
// becomes an error of the script.
std::string save(const Value& value, const std::string& path) {
  auto write = [&](std::string_view bytes) {
    LkFileUtils::replaceFile(path, bytes).valuesOrThrow();
    return path;
  };
  if (auto* picture = value.as<LkImage>())
    return write(Jpeg::encode(*picture, Jpeg::kExportQuality));
  if (auto* data = value.as<DataBlob>()) return write(data->view());
  if (value.isText()) return write(value.text());
  throw Error("save takes a text, data or a picture; json(value) makes a text of any value");
}

// The text is tried as an expression first, as in evaluateP. The line `x` shows why: it is
// complete as `return x`, but as a statement Lua would expect more after it.
bool isUnfinished(const std::string& text) {
  ScriptEngine& engine = ScriptEngine::current();
  return !engine.canRun("return " + text) && engine.isUnfinished(text);
}

}  // namespace

/// Waits for a promise, or until a condition holds.
class Prompt::Waiting final : public PromiseResolver {
 public:
  Waiting(Prompt& prompt, Value what, double seconds)
      : prompt_(&prompt), what_(std::move(what)), seconds_(seconds) {}
  std::string_view className() const noexcept override { return "Prompt::Waiting"; }

  void startResolution(double) override {
    // A second start must not move the end further away.
    if (std::exchange(isStarted_, true)) return;
    end_ = HxTimer::now() + seconds_;
    // For a promise, its outcome is passed on as it is. The subscription is attached to this
    // object because its callback uses `this`.
    if (AnyPromise promise(what_.as<LkPromise>()); promise)
      promise->whenResolvedDo([this](const Outcome& outcome) { resolvePromise(outcome); })
          ->attachTo(this);
    // The condition may hold already. This call also sets the first alarm, without which a wait
    // for a promise would have no time limit.
    look();
  }

  /// Resolves this promise if the condition holds or the time is over.
  void look() {
    // A look around or an alarm can still arrive after the wait has been resolved.
    if (hasBeenOrWillBeClosed()) return;
    // The condition is script code, and resolving runs the handlers of others. Either may drop the
    // last reference to this object while the method still uses it.
    Ref<Waiting> kept(this);
    try {
      if (what_.isFunction()) {
        // The first returned value decides, but all of them become the result of the wait. Thus
        // waitFor yields the field that it was waiting for.
        Values answer = what_.function()();
        if (answer[0].isTrue()) return resolvePromise(Outcome("data", answer));
      }
      // The time is compared after the condition, so a condition that comes true just at the end
      // still counts, and a wait of 0 seconds checks once before it gives up.
      if (HxTimer::now() >= end_) {
        std::string values = prompt_ ? prompt_.get()->valuesNow() : "";
        return resolvePromise(Outcome::error("Gave up waiting after " + Value(seconds_).toText() +
                                             " seconds" + values));
      }
      // Check again after a second at the latest: the condition may depend on something that
      // doesn't tell when it changes.
      double next = std::min(end_ - HxTimer::now(), 1.0);
      // The alarm looks around in the whole prompt instead of just here, so changes of models are
      // printed before the wait ends. With 0.4 seconds left, it comes after 0.4 seconds and finds
      // the time over.
      alarm_ = HxTimer::alarmAfter(next, [this] {
        if (prompt_) prompt_.get()->lookAround();
      });
    } catch (const Error& error) {
      // A condition that raises an error ends the wait at once; it isn't tried again.
      resolvePromise(Outcome::error(error.message()));
    }
  }

 protected:
  // The alarm's callback uses `this`, so it must not come after closing.
  void onClose() override { alarm_.cancel(); }

 private:
  const Weak<Prompt> prompt_;
  const Value what_;
  const double seconds_;
  // The time of HxTimer::now() at which the wait gives up, counted from the start of the
  // resolution and not from the construction.
  double end_ = 0;
  HxTimer::Alarm alarm_;
  bool isStarted_ = false;
};

Prompt::Prompt(Setup setup) : setup_(std::move(setup)) {
  mustClose();
  addCommands();
}

// Fills the list from which help() and explainUsage() read, and defines each command as a global.
// The commands hold a plain pointer to the prompt; define() wraps them in a check that it still
// exists.
void Prompt::addCommands() {
  commands_ = {
      {"open(name, arguments)", "opens a model, and waits for its value",
       [this](std::string_view name, Args arguments) { return Value(openP(name, arguments)); }},
      {"wait(what, seconds)", "waits until a function returns true, or for a promise (up to 30 s)",
       [this](Value what, std::optional<double> seconds) { return Value(waitP(what, seconds)); }},
      {"waitFor(model, field, seconds)",
       "waits until the model's value has the field, and returns it",
       [this](Ref<PromptModel> model, std::string field, std::optional<double> seconds) {
         return Value(waitP(Value(fieldOf(model, field)), seconds));
       }},
      {"show(value, all)", "prints a value (in full if all is true), and a model's later changes",
       [this](Value value, Value all) { show(value, all.isTrue()); }},
      {"save(value, path)", "writes a text, data or a picture to a file", save},
      {"json(value)", "returns the value as JSON",
       [](Value value) { return Json::to_string(value); }},
      {"help(about)", "prints this text, or explains a model or a function",
       [this](Value about) { help(about); }},
  };
  // Further commands come last, so one with the name of a built-in command replaces it as the
  // global.
  for (const Command& command : setup_.commands) commands_.push_back(command);
  // This takes the place of Lua's own print. It isn't added to commands_, so help() doesn't list
  // it.
  const Command print("print(values)", "prints values as they are", [this](Args values) {
    // Tables and models are printed as the prompt shows them.
    if (std::ranges::any_of(values, [](const Value& value) {
          return value.isTable() || value.as<PromptModel>();
        })) {
      // One table or model is enough to have all the arguments printed one below the other.
      for (const Value& value : values) this->print(value);
      return;
    }
    std::string line;
    for (const Value& value : values) line += (line.empty() ? "" : "  ") + value.toText();
    setup_.print(ScreenText::linesOf(line), "");
  });
  define(print);
  for (const Command& command : commands_) define(command);
}

/// Defines a global function for the command. Scripts may keep the function for longer than this
/// object exists.
void Prompt::define(const Command& command) {
  ScriptEngine& engine = ScriptEngine::current();
  Function function([self = Weak(this), command](Args arguments) {
    if (!self) throw Error("The prompt has closed");
    Value result = command(arguments);
    // A command without a result returns no values at all. An absent value would be returned as
    // nil, and evaluateP would print it after the output of `show` or `help`.
    return result.isAbsent() ? Values() : Values{result};
  });
  // Commands such as `open` return a promise; through asBlocking the script gets what it resolves
  // with, so `album = open(...)` assigns the model.
  engine.setGlobal(command.usage.name(), engine.asBlocking(function));
}

void Prompt::onClose() {
  // The open models are closed before the HxModels through which they were opened.
  for (const Weak<PromptModel>& model : models_)
    if (model) model.get()->close();
  setup_.models->close();
}

AnyPromise Prompt::evaluateP(const std::string& text) {
  ScriptEngine& engine = ScriptEngine::current();
  const std::string expression = "return " + text;
  // `6 * 7` runs as `return 6 * 7` and prints 42. `x = 5` can't follow a `return`, so it runs as
  // it was typed and returns nothing.
  return engine.runP({engine.canRun(expression) ? expression : text})
      ->mapP(Handlers()
                 .on("data",
                     [this](Args values) {
                       for (const Value& value : values) print(value);
                     })
                 .on("error", [](std::string_view message) {
                   // Leave out the position: there is only one line.
                   constexpr std::string_view kPosition = "prompt:1: ";
                   if (message.starts_with(kPosition)) message.remove_prefix(kPosition.size());
                   return Outcome::error(message);
                 }));
}

AnyPromise Prompt::openP(std::string_view name, Args arguments) {
  std::vector<std::string> names;
  for (const ModelMaker& maker : setup_.makers) {
    // The names are collected on the way, so that after a search without success the list is
    // complete for the suggestion.
    names.emplace_back(maker.usage.name());
    if (names.back() != name) continue;
    // Models become their values before the check, since the usage describes the types of values.
    const Values values = PromptModel::plain(arguments);
    if (std::string misfit = maker.usage.misfitOf(values); !misfit.empty()) throw Error(misfit);
    // The model's own name is the part after the last dot: "TalAlbum.albumModel" gives
    // "albumModel". Without a dot, rfind returns npos, npos + 1 is 0, and the whole name is kept.
    return PromptModel::openP(names.back().substr(names.back().rfind('.') + 1),
                              setup_.models->openModel(name, values), listener());
  }
  throw Error("There is no model " + std::string(name) + didYouMean(name, names));
}

AnyPromise Prompt::waitP(const Value& what, std::optional<double> seconds) {
  if (!what.isFunction() && !LkPromises::isPromise(what))
    throw Error("wait takes a function or a promise, such as wait(function() return x.value end)");
  auto waiting = make<Waiting>(*this, what, seconds.value_or(kDefaultTimeout));
  // Finished waits leave empty references behind; they are dropped here so that the list doesn't
  // grow with each wait.
  std::erase_if(waiting_, [](auto& known) { return !known; });
  waiting_.emplace_back(waiting);
  return LkPromises::promiseForResolverP(waiting, {.retained = true, .closeTarget = true});
}

/// The lines of a help text. They list what can be called, and what that does.
struct Prompt::HelpText {
  // Puts the purpose beside the usage if both fit, or else on the next line. A usage of 36 columns
  // just fits, as 2 + 36 + 1 = 39. On a screen of 80 columns, that leaves 41 for the purpose.
  void add(const std::string& usage, std::string_view purpose) {
    std::string line = ScreenText::pad("  " + usage + " ", kUsageColumns);
    if (ScreenText::columnsOf(line) > kUsageColumns ||
        kUsageColumns + ScreenText::columnsOf(purpose) > columns) {
      lines.push_back("  " + usage);
      line = "      ";
    }
    lines.push_back(line + std::string(purpose));
  }
  void add(const Usage& usage) { add(usage.toText(), usage.purpose); }
  // Each member is a table with the usage at 1 and the purpose at 2. Events get the model's name
  // and a colon in front, as a script would write them.
  void addMembers(const std::string& before, const Table& members) {
    for (auto [_, usage] : members)
      add(before + usage.table()[1].toText(), usage.table()[2].text());
  }
  void add(const PromptModel& model) {
    const std::string name = nameOf(model);
    lines.push_back(name + ".value is the current value. " + name + ":close() closes it.");
    if (!model.events.empty()) lines.push_back("Events:");
    addMembers(name + ":", model.events);
    if (!model.models.empty())
      lines.push_back("Sub-models, opened as " + name + ":open(\"name\", arguments...):");
    addMembers("", model.models);
  }

  const size_t columns;  // of the screen
  std::vector<std::string> lines = {};
};

void Prompt::help(const Value& about) {
  HelpText text{.columns = setup_.form().columns};
  if (auto* model = about.as<PromptModel>()) {
    text.add(*model);
  } else if (about.isText()) {
    explainUsage(about.toText(), text);
  } else if (about.isFunction()) {
    // A function is explained by the name of its global variable. If it has none, the name is
    // empty and explainUsage says that there is no help.
    explainUsage(ScriptEngine::current().nameOf(about), text);
  } else {
    text.lines.push_back("Models, opened as open(\"name\", arguments...):");
    for (const ModelMaker& maker : setup_.makers) text.add(maker.usage);
    text.lines.push_back("Functions:");
    for (const Command& command : commands_) text.add(command.usage);
    text.add("require(name)", "loads a module, such as LkFileUtils, LkStringUtils, LkDate or Json");
    // The introduction comes last, so that it stays on the screen.
    std::ranges::copy(ScreenText::linesOf(kIntroduction), std::back_inserter(text.lines));
  }
  setup_.print(text.lines, "");
}

/// Explains all functions and models with this name.
void Prompt::explainUsage(const std::string& name, HelpText& text) const {
  // Expects an empty text, because it takes lines that are there at the end as a sign that
  // something was found.
  std::vector<std::string> names;
  auto addIfMeant = [&](const Usage& usage) {
    if (usage.name() == name) text.add(usage);
    names.emplace_back(usage.name());
  };
  for (const Command& command : commands_) addIfMeant(command.usage);
  for (const ModelMaker& maker : setup_.makers) addIfMeant(maker.usage);
  if (text.lines.empty())
    throw Error(name.empty() ? "There is no help about it"
                             : "There is no help about " + name + didYouMean(name, names));
}

void Prompt::show(const Value& value, bool all) {
  // From now on lookAround() prints the changes of this model, even if the setup doesn't show
  // those of all models.
  if (auto* model = value.as<PromptModel>()) model->isShown = true;
  print(value, all);
}

void Prompt::print(const Value& value, bool all) {
  Value shown = value;
  // Keeping the printed value in `seen` prevents the next look around from printing it again as a
  // change.
  if (auto* model = value.as<PromptModel>()) shown = model->seen = model->value();
  ReadableForm form = setup_.form();
  form.showsAll = all;
  setup_.print(readableLines(shown, form), "");
}

/// Returns the listener for open models. It prints changes and checks conditions at the next idle
/// step, when the script may have assigned the model to a global. Then the output can use its name.
PromptModel::Listener Prompt::listener() {
  return [self = Weak(this)](PromptModel& model) {
    if (!self) return;
    Prompt& prompt = *self.get();
    auto& models = prompt.models_;
    std::erase_if(models, [](auto& known) { return !known; });
    // A model is unknown here when it reports for the first time, on opening. Later reports must
    // not reset isShown, which `show` may have set.
    if (!contains(models, Weak(&model))) {
      models.emplace_back(&model);
      model.isShown = prompt.setup_.showsChanges;
    }
    // Any number of changes before the idle step lead to one look around.
    if (std::exchange(prompt.willLookAround_, true)) return;
    HxIdle::onIdleDo([self] {
      if (self) self.get()->lookAround();
    });
  };
}

void Prompt::lookAround() {
  // Reset before the work, so that a change during the look around schedules another one.
  willLookAround_ = false;
  // The loops go over copies, because conditions are script code that can open models or start
  // waits, which changes these lists.
  for (const Weak<PromptModel>& known : std::vector(models_))
    if (Ref<PromptModel> model = known.lock(); model && model->isShown) showChanges(*model);
  for (const Weak<Waiting>& known : std::vector(waiting_))
    if (Ref<Waiting> waiting = known.lock()) waiting->look();
}

void Prompt::showChanges(PromptModel& model) {
  const std::string name = nameOf(model);
  const AnyBehavior& value = model.valueB();
  // An error is shown like a value, as a text.
  Value now = value->isErrorNow() ? Value("error: " + value->errorNow()) : value->valueNow();
  // The value is remembered even if nothing gets printed. After an unknown value, the next table
  // is therefore listed in full, since there is no old table to compare it with.
  const Value before = std::exchange(model.seen, now);
  if (HxUnknown::isUnknown(now) || looksTheSame(now, before)) return;

  NamedValues changes;
  auto add = [&](const Value& key) {
    changes.emplace_back(name + "." + ScreenText::onOneLine(key.toText()), now.table()[key]);
  };
  if (now.isTable() && before.isTable()) {
    Table fields = before.table().copy();  // begin with the old fields, since some may be gone
    for (auto [key, field] : now.table()) fields.set(key, field);
    // If photos goes from 0 to 1 and the title stays, only the line for photos is added. A field
    // that is gone is added with an absent value.
    for (auto [key, _] : fields)
      if (!looksTheSame(now.table()[key], before.table()[key])) add(key);
  } else if (now.isTable()) {
    for (auto [key, _] : now.table()) add(key);
  } else {
    changes.emplace_back(name, now);
  }
  // This happens when an empty table follows something that wasn't a table.
  if (changes.empty()) return;
  std::string topic;
  // The topic has the names of the changed fields without their values. When the same fields
  // change again, the topic is the same and the new lines replace the old ones, as for a progress.
  for (auto& [changed, _] : changes) topic += changed + "\n";
  setup_.print(readableLines(changes, setup_.form()), topic);
}

std::string Prompt::valuesNow() const {
  Table values;
  // This reads valueNow() because value() raises the error of a model that has one, and that would
  // take the place of the message being built.
  for (const Weak<PromptModel>& known : models_)
    if (Ref<PromptModel> model = known.lock(); model && !model->hasBeenOrWillBeClosed())
      values.set(nameOf(*model) + ".value", model->valueB()->valueNow());
  // Without open models the message simply ends after the seconds. Otherwise the text continues
  // its sentence, hence the full stop at the start.
  if (values.empty()) return "";
  ReadableForm form = setup_.form();
  form.colours = Colours::none;  // an error's message has no colour codes
  std::string text = ". The values are:";
  for (const std::string& line : readableLines(values, form)) text += "\n" + line;
  return text;
}

// The completion uses `this`, so the prompt must exist as long as an editor uses these rules.
LineEditor::Rules Prompt::rules() {
  return {.complete = [this](std::string_view text) { return completeName(text, setup_.makers); },
          .isUnfinished = isUnfinished};
}

}  // namespace talvo
