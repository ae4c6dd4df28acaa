#pragma once

// An open model, as scripts use it:
//
//   report = open "TalDiagnosticLog.diagnosticModel"
//   report.value.progress                -- the current value, or an error if the model has one
//   report:generateDiagnosticLog()       -- sends an event
//   comments = photo:open("comments")    -- opens a sub-model, and waits for its first value
//   photo:close()
//
// A model that is passed as an argument stands for its value: `albums:open("album", newAlbum)`. For
// a mistyped name or a wrong argument, the error's message says what would be right.

#include "bridge/HxModels.h"

namespace talvo {

class ModuleRegistry;

class PromptModel final : public Closeable {
 public:
  /// Called when the model has opened, and when its value has changed.
  using Listener = std::function<void(PromptModel& model)>;

  /// Resolves with the model once it has its first value.
  static AnyPromise openP(std::string name, Ref<HxModelHandle> handle, Listener listener,
                          Ref<PromptModel> parent = nullptr);
  PromptModel(std::string name, Ref<HxModelHandle> handle, Listener listener,
              Ref<PromptModel> parent);
  std::string_view className() const noexcept override { return "PromptModel"; }
  std::string toText() const override { return "model " + name; }

  /// Adds the module with which scripts use the value, the events and the sub-models of a model.
  static void addTo(ModuleRegistry& registry);

  /// Returns the current value. Raises an Error if the model has an error instead.
  Value value() const;
  const AnyBehavior& valueB() const noexcept { return value_; }
  /// Opens a sub-model, and resolves with it once it has its first value.
  AnyPromise openP(std::string_view selector, Args arguments);
  /// Sends an event to the model. Fails if the arguments don't fit.
  AnyPromise sendP(std::string_view event, Args arguments);

  /// Replaces the models among the arguments by their values.
  static Values plain(Args arguments);

  /// The usage and purpose of each event and of each sub-model, by its name; see
  /// HxModelHandle::membersP.
  Table events, models;

  const std::string name;
  /// Whether changes of the value are printed. `seen` is the value that was printed last.
  bool isShown = false;
  Value seen;

 protected:
  void onClose() override;

 private:
  void tell();

  const Ref<PromptModel> parent_;  // kept alive: closing it closes this model too
  const Ref<HxModelHandle> handle_;
  const Listener listener_;
  const AnyBehavior value_;
  const Event changes_;
  bool isOpen_ = false;  // its first value has come
};

}  // namespace talvo
