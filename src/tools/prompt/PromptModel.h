#pragma once

// An open model as scripts have it:
//
//   report = open "TalDiagnosticLog.diagnosticModel"
//   report.value.progress                -- the current value; in error, it raises that
//   report:generateDiagnosticLog()       -- sends an event
//   comments = photo:open("comments")    -- opens a sub-model, and waits for its first value
//   photo:close()
//
// Given as an argument, a model stands for its value: `albums:open("album", newAlbum)`.
// A mistyped name, or an argument that doesn't fit, is an error that says what would be right.

#include "bridge/HxModels.h"

namespace talvo {

class ModuleRegistry;

class PromptModel final : public Closeable {
 public:
  /// Called when the model has opened, and when its value has changed.
  using Listener = std::function<void(PromptModel& model)>;

  /// The model once its first value has come.
  static AnyPromise openP(std::string name, Ref<HxModelHandle> handle, Listener listener,
                          Ref<PromptModel> parent = nullptr);
  PromptModel(std::string name, Ref<HxModelHandle> handle, Listener listener,
              Ref<PromptModel> parent);
  std::string_view className() const noexcept override { return "PromptModel"; }
  std::string toText() const override { return "model " + name; }

  /// Gives scripts the members shown above.
  static void addTo(ModuleRegistry& registry);

  /// Raises an Error while the value is in error.
  Value value() const;
  const AnyBehavior& valueB() const noexcept { return value_; }
  AnyPromise openP(std::string_view selector, Args arguments);
  /// Resolves once the model has taken the event.
  AnyPromise sendP(std::string_view event, Args arguments);

  /// The arguments as models take them.
  static Values plain(Args arguments);

  /// The usages of its events and sub-models; see HxModelHandle::membersP.
  Table events, models;

  const std::string name;
  /// Whether a person wants to see its changes, and what they have seen.
  bool isShown = false;
  Value seen;

 protected:
  void onClose() override;

 private:
  void tell();

  const Ref<PromptModel> parent_;  // a script may have dropped it, and it closes what it opened
  const Ref<HxModelHandle> handle_;
  const Listener listener_;
  const AnyBehavior value_;
  const Event changes_;
  bool isOpen_ = false;  // its first value has come
};

}  // namespace talvo
