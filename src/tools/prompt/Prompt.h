#pragma once

// The functions that people use at the prompt and in scripts: they open models, show them, send
// them events, wait, and save values. `help()` lists them all.
//
//   auto prompt = make<Prompt>(Prompt::Setup{...});
//   prompt->evaluateP("report = open 'TalDiagnosticLog.diagnosticModel'")->runUntilDone();
//
// Values are printed for people to read. `json(value)` returns a text for programs.

#include "bridge/HxModels.h"
#include "core/Usage.h"
#include "tools/prompt/LineEditor.h"
#include "tools/prompt/PromptModel.h"
#include "tools/prompt/ReadableValue.h"
#include "tools/script/ScriptEngine.h"

namespace talvo {

class Prompt final : public Closeable {
 public:
  struct Setup {
    std::vector<ModelMaker> makers;  ///< of the models that can be opened
    Ref<HxModels> models;            ///< used to open them
    /// Prints lines. If the lines printed last had the same topic, the new lines replace them.
    /// Lines with an empty topic replace none.
    std::function<void(const std::vector<std::string>& lines, const std::string& topic)> print;
    /// Returns how values are formatted, for the terminal's present width.
    std::function<ReadableForm()> form = [] { return ReadableForm(); };
    std::vector<Described<Value>> commands = {};  ///< further functions for the prompt
    /// If true, changes of all open models are printed. Otherwise only those of models that were
    /// passed to `show`.
    bool showsChanges = false;
  };
  explicit Prompt(Setup setup);
  std::string_view className() const noexcept override { return "Prompt"; }

  /// Runs a line that was typed, and prints the values that it returns. If it fails, the promise
  /// fails with the error's message, and nothing is printed.
  AnyPromise evaluateP(const std::string& text);
  /// Returns the rules for the editor in which lines are typed.
  LineEditor::Rules rules();

 protected:
  void onClose() override;

 private:
  class Waiting;
  using Command = Described<Value>;

  void addCommands();
  void define(const Command& command);
  AnyPromise openP(std::string_view name, Args arguments);
  AnyPromise waitP(const Value& what, std::optional<double> seconds);
  void show(const Value& value, bool all);
  struct HelpText;
  void help(const Value& about);
  void explainUsage(const std::string& name, HelpText& text) const;

  PromptModel::Listener listener();
  void lookAround();
  void showChanges(PromptModel& model);
  std::string valuesNow() const;
  void print(const Value& value, bool all = false);

  const Setup setup_;
  std::vector<Command> commands_;
  std::vector<Weak<PromptModel>> models_;
  std::vector<Weak<Waiting>> waiting_;
  bool willLookAround_ = false;
};

}  // namespace talvo
