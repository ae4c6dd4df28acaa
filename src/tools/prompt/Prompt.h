#pragma once

// What a person can do at the prompt, and a script that they run. The functions are those that
// `help()` lists: open models, look at them, send them events, wait, save.
//
//   auto prompt = make<Prompt>(Prompt::Setup{...});
//   prompt->evaluateP("report = open 'TalDiagnosticLog.diagnosticModel'")->runUntilDone();
//
// Whatever is printed is meant for people; `json(value)` is for programs.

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
    Ref<HxModels> models;            ///< opens them
    /// Prints lines, in place of those before if they had the same topic, which isn't empty.
    std::function<void(const std::vector<std::string>& lines, const std::string& topic)> print;
    /// How values are shown now.
    std::function<ReadableForm()> form = [] { return ReadableForm(); };
    std::vector<Described<Value>> commands = {};  ///< more functions
    /// Open models tell their changes as they come; else `show` makes them.
    bool showsChanges = false;
  };
  explicit Prompt(Setup setup);
  std::string_view className() const noexcept override { return "Prompt"; }

  /// Runs a line that was typed, and prints what it gives.
  AnyPromise evaluateP(const std::string& text);
  /// What the editor asks about the text.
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
  std::string save(const Value& value, const std::string& path);
  void help(const Value& about);

  PromptModel::Listener listener();
  void lookAround();
  void showChanges(PromptModel& model);
  std::string nameOf(const PromptModel& model) const;
  std::string valuesNow() const;
  bool isUnfinished(const std::string& text) const;
  void print(const Value& value, bool all = false);

  const Setup setup_;
  std::vector<Command> commands_;
  std::vector<Weak<PromptModel>> models_;
  std::vector<Weak<Waiting>> waiting_;
  bool willLookAround_ = false;
};

}  // namespace talvo
