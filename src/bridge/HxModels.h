#pragma once

// Models, seen from the thread of the screens that show them.
//
//   auto models = make<HxModels>(make<HxWorkerThread>("TalvoModels"));
//   Ref<HxModelHandle> album = models->openModel("TalAlbum.albumModel", {albumId});
//   Behavior title = album->valueB("Loading...");
//   album->postEvent("rename", {"Norway 2026"});
//
// Whatever was posted or opened before reaches the model in that order, also when the handle is
// dropped right afterwards.

#include "bridge/HxModel.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class HxModelHandle;

class HxModels final : public Closeable {
 public:
  /// The models live on the worker's thread, whose init module has called `serveModels`.
  explicit HxModels(Ref<HxWorkerThread> worker) : worker_(std::move(worker)) {}
  std::string_view className() const noexcept override { return "HxModels"; }

  /// The specification is a model's name, or "Module.model | Module.adapter": the adapter, a
  /// function of a module (core/ModuleRegistry.h), is called with the model and changes it. Such a
  /// function can also make a model, by which the host adds its own. What fails becomes the model's
  /// error. Raises an Error when this has closed.
  Ref<HxModelHandle> openModel(std::string_view specification, Values arguments = {});

  /// For the worker's init module: these can be opened.
  static void serveModels(std::vector<ModelMaker> makers);

 protected:
  void onClose() override { worker_ = nullptr; }

 private:
  Ref<HxWorkerThread> worker_;
};

/// An open model. It closes with this handle's `close`; with the value that it gave out; or when
/// neither is held any longer, nor a sub-model opened from it. Its sub-models close with it.
class HxModelHandle final : public Closeable {
 public:
  std::string_view className() const noexcept override { return "HxModelHandle"; }

  // Each of these raises an Error when the handle has closed.

  /// The model's value; the given one until the first arrives. Closing it closes the model.
  AnyBehavior valueB(Packed startingValue = {});
  void postEvent(std::string_view name, Values arguments = {});
  Ref<HxModelHandle> openModel(std::string_view selector, Values arguments = {});

  // For people who try what a model can do.

  /// The usages of its events and sub-models, by name: {events = {rename = {"rename(name: string)",
  /// "gives the album another name"}}, models = {}}.
  Promise<Table> membersP();
  /// An error that says what would be right, if the model has no such event or it can't take the
  /// arguments.
  Promise<void> checkEventP(std::string_view name, Values arguments = {});

 protected:
  void onClose() override;

 private:
  friend class HxModels;
  class Connection;
  static Ref<HxModelHandle> open(const Ref<HxWorkerThread>& worker, const AnyBehavior& parent,
                                 const char* message, const Values& values);
  void checkIsOpen() const;

  AnyBehavior value_;  // unknown until the first value arrives
  Ref<Connection> connection_;
};

}  // namespace talvo
