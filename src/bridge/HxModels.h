#pragma once

// Opens models from the thread of the screens. The models themselves live on a worker thread.
//
//   auto models = make<HxModels>(make<HxWorkerThread>("TalvoModels"));
//   auto library = models->openModel("TalLibraryService.makeCatalogModel", {libraryId});
//   Ref<HxModelHandle> photo = library->openModel("loupe", {photoId});
//   photo->valueB()->onDataB([](const Value& photo) { ... });
//   photo->valueB()->onErrorE([](std::string_view message) { ... });  // it can't be opened
//   photo->postEvent("setCaption", {"Norway 2026"});
//
// Events and requests to open a model are handled in the order in which they were made, even if the
// handle is dropped right afterwards.

#include "bridge/HxModel.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class HxModelHandle;

class HxModels final : public Closeable {
 public:
  /// Opens models on this worker's thread. The worker's init module has to call `serveModels`.
  explicit HxModels(Ref<HxWorkerThread> worker) : worker_(std::move(worker)) {}
  std::string_view className() const noexcept override { return "HxModels"; }

  /// Opens the model with the name `specification`. The host can add models of its own: their names
  /// have the form "Module.function", and this function (core/ModuleRegistry.h) returns the model.
  /// If " | Module.adapter" follows the name, the host's function `adapter` is called with the new
  /// model, and can change it. If opening fails, the error becomes the model's value. Raises an
  /// Error if this object has closed.
  Ref<HxModelHandle> openModel(std::string_view specification, Values arguments = {});

  /// Sets the models that can be opened on the calling thread. Called by the worker's init module.
  static void serveModels(std::vector<ModelMaker> makers);

 protected:
  void onClose() override { worker_ = nullptr; }

 private:
  Ref<HxWorkerThread> worker_;
};

/// An open model. The model closes when this handle or the behaviour from `valueB` is closed, or
/// when nobody holds the handle, that behaviour or a sub-model any more. Its sub-models close with
/// it.
class HxModelHandle final : public Closeable {
 public:
  std::string_view className() const noexcept override { return "HxModelHandle"; }

  // All functions of a handle raise an Error if the handle has closed.

  /// Returns the model's value, which is `startingValue` until the model has sent its first value.
  /// Closing this behaviour closes the model.
  AnyBehavior valueB(Packed startingValue = {});
  /// Raises an Error if an argument isn't a plain value (core/PlainValues.h).
  void postEvent(std::string_view name, Values arguments = {});
  Ref<HxModelHandle> openModel(std::string_view selector, Values arguments = {});

  // For tools with which people explore a model.

  /// Resolves with the usage and purpose of each event and sub-model, by name: {events = {rename =
  /// {"rename(name: string)", "gives the album another name"}}, models = {}}.
  Promise<Table> membersP();
  /// Checks an event without sending it. Fails if the model has no such event, or if the event
  /// doesn't accept these arguments; the message then says what would be accepted.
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
